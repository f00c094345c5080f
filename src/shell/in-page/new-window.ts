/**
 * Runs in a frame that has asked for a new window, which never opens. What the window would show may be a file, such as a
 * worksheet. A hidden frame loads it, and the engine saves the file. Any other page is removed once it has loaded, and
 * none of its scripts run.
 */
export const createHiddenFrameScript = (url: string): string => `{
  const frame = document.createElement('iframe');
  frame.sandbox = 'allow-same-origin allow-downloads';
  // The frame stays after a file was saved, and styles of the page for all its frames would show it.
  frame.style = 'display: none !important';
  frame.src = ${JSON.stringify(url)};
  frame.onload = () => frame.remove();
  document.documentElement.append(frame);
}`;

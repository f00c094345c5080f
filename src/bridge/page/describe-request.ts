/** A file request or its answer for the log, without what is in the file. */
export function describeRequest(request: unknown): string {
  const text = JSON.stringify(request, (key, value) => (key === 'content' ? undefined : value));
  // Joined anew, because a slice keeps the whole text in memory, and the browser keeps the last 1000 lines of each console.
  return [...text.slice(0, 1000)].join('');
}

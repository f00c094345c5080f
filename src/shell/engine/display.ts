/** Whether windows can be shown. `VELMORA_HEADLESS` makes the client ignore a display that is there. */
export function hasDisplay({ platform, env } = process): boolean {
  if (env.VELMORA_HEADLESS) return false;
  return platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);
}

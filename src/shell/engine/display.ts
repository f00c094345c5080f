/** `VELMORA_HEADLESS` keeps the client off a display that is there. */
export function hasDisplay({ platform, env } = process): boolean {
  if (env.VELMORA_HEADLESS) return false;
  return platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);
}

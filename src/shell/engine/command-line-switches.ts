/** Switches with lists as values: the engine reads only the last one given, so all lists are joined. */
const LIST_SWITCHES = new Set([
  'enable-features',
  'disable-features',
  'enable-blink-features',
  'host-resolver-rules',
  'proxy-bypass-list',
]);

/** Command-line switches of the engine; a name without a value maps to "". */
export class Switches {
  private readonly values = new Map<string, string>();

  add(name: string, value = ''): this {
    const oldValue = this.values.get(name);
    this.values.set(name, oldValue && value && LIST_SWITCHES.has(name) ? `${oldValue},${value}` : value);
    return this;
  }

  has(name: string): boolean {
    return this.values.has(name);
  }

  remove(name: string): void {
    this.values.delete(name);
  }

  addAll(others: Iterable<readonly [name: string, value: string]>): this {
    for (const [name, value] of others) this.add(name, value);
    return this;
  }

  [Symbol.iterator](): IterableIterator<[string, string]> {
    return this.values[Symbol.iterator]();
  }

  toArguments(): string[] {
    return [...this.values].map(([name, value]) => (value ? `--${name}=${value}` : `--${name}`));
  }
}

/** The engine opens no connection to this port. */
const UNREACHABLE_ADDRESS = 'http://127.0.0.1:9';

/** The switches that the shell always needs. */
export function createShellSwitches(profileFolder: string, isHeadless: boolean, isRoot: boolean): Switches {
  const switches = new Switches()
    .add('remote-debugging-pipe')
    .add('user-data-dir', profileFolder)
    // Without it a bar complains about unusual switches.
    .add('test-type')
    .add('no-first-run')
    .add('no-default-browser-check')
    // Else the system's keyring asks for a password.
    .add('password-store', 'basic')
    .add('disable-background-networking')
    .add('disable-component-update')
    .add('disable-sync')
    // The requests of the account and update services can't be switched off, so they go to an address to which the
    // engine opens no connection.
    .add('gaia-url', UNREACHABLE_ADDRESS)
    .add('component-updater', `url-source=${UNREACHABLE_ADDRESS},disable-pings`)
    // Keeps the browser from sending descriptions of the pages' forms to an autofill server, and from asking a time
    // server: the client has its own clock.
    .add('disable-features', 'AutofillServerCommunication,NetworkTimeServiceQuerying')
    // Pages that are loaded ahead of a click ("prerender") would make their requests past the request chain.
    .add('enable-features', 'NoStatePrefetchHoldback')
    // A lesson goes on while its window is covered or minimised.
    .add('disable-backgrounding-occluded-windows')
    .add('disable-renderer-backgrounding')
    .add('disable-background-timer-throttling')
    // A pinch could zoom in on the whole window, and the pinch that should zoom out again may be refused.
    .add('disable-pinch')
    // A swipe would lead a frame of any page in the window back to what it has shown before.
    .add('disable-features', 'OverscrollHistoryNavigation')
    // Every view gets a process and a target of its own, also when the client switches site isolation off.
    .add('site-per-process')
    // In a process of its own a sandboxed frame sends its first requests past the request chain.
    .add('disable-features', 'IsolateSandboxedIframes')
    // Views are frames of a secure page, and some sites that students visit are plain http.
    .add('allow-running-insecure-content')
    // A key or a headset's button for "pause" would stop the film of a lesson, whose page doesn't expect that.
    .add('disable-features', 'HardwareMediaKeyHandling');
  if (isHeadless) {
    switches.add('headless', 'new');
    // Else the screen would be 800 x 600, smaller than the client's windows.
    switches.add('screen-info', '{1920x1080}');
    // Without a display no graphics driver is used that could crash the browser, so it needs no GPU process of its
    // own, and starts 40 ms sooner.
    switches.add('in-process-gpu');
  } else {
    // Windows appear before the shell can tell them where to stand: until then they are out of sight.
    switches.add('window-position', '-10000,-10000').add('window-size', '1,1');
    // In app mode the browser shows no notice on how to leave full screen, and leaves the Esc key to the page. Any
    // app id will do.
    switches.add('force-app-mode').add('app-id', 'a'.repeat(32));
    // Windows without a frame are made on the X11 display; a Wayland desktop has one too.
    if (process.platform === 'linux' && process.env.DISPLAY) switches.add('ozone-platform', 'x11');
  }
  if (isRoot) switches.add('no-sandbox');
  return switches;
}

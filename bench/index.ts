/** What a family feels of the client's speed, measured: `npm run bench`, or `npm run bench -- lesson overlays`. */

export interface Row {
  name: string;
  value: number;
  unit: string;
  limit: number;
}

const GROUPS: Record<string, () => Promise<Row[]>> = {
  async 'start-up'() {
    const { LIMITS, measureBrowserStart } = await import('./browser-start');
    const { LIMIT_MS, measureStartUp } = await import('./start-up');
    const { browserTime, added } = await measureBrowserStart();
    return [
      {
        name: `added by the client to the start of the browser (bare ${browserTime.toFixed(0)})`,
        value: added,
        unit: 'ms',
        limit: Math.max(LIMITS.addedMs, LIMITS.share * browserTime),
      },
      {
        name: 'main process busy until the home page request',
        value: await measureStartUp(),
        unit: 'ms',
        limit: LIMIT_MS,
      },
    ];
  },
  async requests() {
    const { LIMITS, measureRequests } = await import('./requests');
    const { inClient, inBrowser } = await measureRequests();
    return [
      {
        name: `300 small files of a page (bare browser ${inBrowser.files.toFixed(0)})`,
        value: inClient.files,
        unit: 'ms',
        limit: LIMITS.files * inBrowser.files,
      },
      {
        name: `a page's call to its service (bare browser ${inBrowser.call.toFixed(1)})`,
        value: inClient.call,
        unit: 'ms',
        limit: inBrowser.call + LIMITS.callMs,
      },
    ];
  },
  async classroom() {
    const { LIMITS_MS, measureEntries } = await import('./classroom');
    const { first, later } = await measureEntries();
    return [
      { name: "a client's first entry into a classroom", value: first, unit: 'ms', limit: LIMITS_MS.first },
      { name: 'later entries', value: later, unit: 'ms', limit: LIMITS_MS.later },
    ];
  },
  async lesson() {
    const { LIMIT_MS, measureLesson } = await import('./lesson');
    const { inClient, overSocket } = await measureLesson();
    const name = `a teacher's signal to the courseware (bare socket ${overSocket.toFixed(1)})`;
    return [{ name, value: inClient, unit: 'ms', limit: LIMIT_MS }];
  },
  async overlays() {
    const { LIMITS, measureOverlays } = await import('./overlays');
    const { shown, shownEmpty, empty, animated, animatedOnWeak } = await measureOverlays();
    // On a busy computer even an empty view appears late and gets fewer frames, so the limits depend on the empty view.
    const share = Math.min(1, empty / LIMITS.frames);
    const frame = (name: string, frames: number, requiredRate: number) => ({
      name: `${name} (empty page ${(1000 / empty).toFixed(1)})`,
      value: 1000 / frames,
      unit: 'ms a frame',
      limit: (1000 / (requiredRate * share)) * 1.1,
    });
    return [
      {
        name: `from the click to an overlay (empty view ${shownEmpty.toFixed(0)})`,
        value: shown,
        unit: 'ms',
        limit: Math.max(LIMITS.shownMs, 2 * shownEmpty),
      },
      frame('animations over courseware', animated, LIMITS.frames),
      frame('simpler animations for weak computers', animatedOnWeak, LIMITS.framesOnWeak),
    ];
  },
  async live() {
    const { LIMITS, measureLive } = await import('./live');
    const { inClient, inBrowser } = await measureLive();
    const row = (name: string, key: keyof typeof inClient) => ({
      name: `${name} (bare browser ${inBrowser[key].toFixed(0)})`,
      value: inClient[key],
      unit: 'ms',
      limit: LIMITS[key] * inBrowser[key],
    });
    return [
      row("a live teacher's first picture", 'first'),
      row("from the teacher's camera to the student's eye", 'delay'),
    ];
  },
  async film() {
    const { LIMITS, measureFilm } = await import('./film');
    const { first, seek, load, room, memory } = await measureFilm();
    const row = (name: string, value: number, limit: number) => ({ name, value, unit: 'x <video>', limit });
    return [
      row("a downloaded lesson's first picture", first, LIMITS.first),
      row('a seek in a downloaded lesson', seek, LIMITS.seek),
      row('processor time of a downloaded lesson', load, LIMITS.load),
      row('the same in its room, with two pictures', room, LIMITS.room),
      { name: 'more memory after an hour of a lesson', value: memory, unit: 'MB', limit: LIMITS.memory },
    ];
  },
  async downloads() {
    const { LIMITS, measureDownloads } = await import('./downloads');
    const { download, unpack, call, callBesideOthers } = await measureDownloads();
    return [
      {
        name: 'download and check of a 500 MB package',
        value: download,
        unit: 'times curl and md5sum',
        limit: LIMITS.curl,
      },
      { name: 'unpacking of a 500 MB package', value: unpack, unit: 'times unzip', limit: LIMITS.unzip },
      {
        // Writing 500 MB slows the whole computer, whichever program does it. So curl and unzip set a limit, too.
        name: `page calls during both, 99th percentile (beside curl and unzip ${callBesideOthers.toFixed(1)})`,
        value: call,
        unit: 'ms',
        limit: Math.max(LIMITS.callMs, callBesideOthers * 1.25),
      },
    ];
  },
};

export const groupNames = Object.keys(GROUPS);

/** Prints a group's rows; false when one is over its limit. */
export async function runGroup(group: string): Promise<boolean> {
  const rows = await GROUPS[group]!();
  for (const { name, value, unit, limit } of rows) {
    const number = value.toFixed(value < 10 ? 2 : 0).padStart(7);
    const verdict = value <= limit ? '' : '  TOO SLOW';
    console.log(
      `${group.padEnd(9)} ${name.padEnd(44)} ${number} ${unit} (limit ${Number(limit.toFixed(2))})${verdict}`,
    );
  }
  return rows.every(({ value, limit }) => value <= limit);
}

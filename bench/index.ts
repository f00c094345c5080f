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
    const { browserTimeMs, addedMs } = await measureBrowserStart();
    return [
      {
        name: `added by the client to the start of the browser (bare ${browserTimeMs.toFixed(0)})`,
        value: addedMs,
        unit: 'ms',
        limit: Math.max(LIMITS.addedMs, LIMITS.share * browserTimeMs),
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
    const { LIMIT_MS, measureSignalDelay } = await import('./lesson');
    const { signalMs, bareSocketMs } = await measureSignalDelay();
    const name = `a teacher's signal to the courseware (bare socket ${bareSocketMs.toFixed(1)})`;
    return [{ name, value: signalMs, unit: 'ms', limit: LIMIT_MS }];
  },
  async overlays() {
    const { LIMITS, measureOverlays } = await import('./overlays');
    const { shownMs, shownEmptyMs, emptyRate, animatedRate, animatedOnWeakRate } = await measureOverlays();
    // On a busy computer even an empty view appears late and gets fewer frames, so the limits depend on the empty view.
    const share = Math.min(1, emptyRate / LIMITS.frameRate);
    const createFrameRow = (name: string, frameRate: number, requiredRate: number) => ({
      name: `${name} (empty page ${(1000 / emptyRate).toFixed(1)})`,
      value: 1000 / frameRate,
      unit: 'ms a frame',
      limit: (1000 / (requiredRate * share)) * 1.1,
    });
    return [
      {
        name: `from the click to an overlay (empty view ${shownEmptyMs.toFixed(0)})`,
        value: shownMs,
        unit: 'ms',
        limit: Math.max(LIMITS.shownMs, 2 * shownEmptyMs),
      },
      createFrameRow('animations over courseware', animatedRate, LIMITS.frameRate),
      createFrameRow('simpler animations for weak computers', animatedOnWeakRate, LIMITS.frameRateOnWeak),
    ];
  },
  async live() {
    const { LIMITS, measureLive } = await import('./live');
    const { inClient, inBrowser } = await measureLive();
    const createRow = (name: string, key: keyof typeof inClient) => ({
      name: `${name} (bare browser ${inBrowser[key].toFixed(0)})`,
      value: inClient[key],
      unit: 'ms',
      limit: LIMITS[key] * inBrowser[key],
    });
    return [
      createRow("a live teacher's first picture", 'first'),
      createRow("from the teacher's camera to the student's eye", 'delay'),
    ];
  },
  async film() {
    const { LIMITS, measureFilm } = await import('./film');
    const { first, seek, load, room, memoryMB } = await measureFilm();
    const createRow = (name: string, value: number, limit: number) => ({
      name,
      value,
      unit: 'x <video>',
      limit,
    });
    return [
      createRow("a downloaded lesson's first picture", first, LIMITS.first),
      createRow('a seek in a downloaded lesson', seek, LIMITS.seek),
      createRow('processor time of a downloaded lesson', load, LIMITS.load),
      createRow('the same in its room, with two pictures', room, LIMITS.room),
      { name: 'more memory after an hour of a lesson', value: memoryMB, unit: 'MB', limit: LIMITS.memoryMB },
    ];
  },
  async downloads() {
    const { LIMITS, measureDownloads } = await import('./downloads');
    const { downloadRatio, unpackRatio, callMs, callBesideOthersMs } = await measureDownloads();
    return [
      {
        name: 'download and check of a 500 MB package',
        value: downloadRatio,
        unit: 'times curl and md5sum',
        limit: LIMITS.curl,
      },
      { name: 'unpacking of a 500 MB package', value: unpackRatio, unit: 'times unzip', limit: LIMITS.unzip },
      {
        // Writing 500 MB slows the whole computer, whichever program does it. So curl and unzip set a limit, too.
        name: `page calls during both, 99th percentile (beside curl and unzip ${callBesideOthersMs.toFixed(1)})`,
        value: callMs,
        unit: 'ms',
        limit: Math.max(LIMITS.callMs, callBesideOthersMs * 1.25),
      },
    ];
  },
};

export const groupNames = Object.keys(GROUPS);

/** Prints a group's rows; false when one is over its limit. */
export async function runGroup(group: string): Promise<boolean> {
  const rows = await GROUPS[group]!();
  for (const { name, value, unit, limit } of rows) {
    const valueText = value.toFixed(value < 10 ? 2 : 0).padStart(7);
    const verdict = value <= limit ? '' : '  TOO SLOW';
    console.log(
      `${group.padEnd(9)} ${name.padEnd(44)} ${valueText} ${unit} (limit ${Number(limit.toFixed(2))})${verdict}`,
    );
  }
  return rows.every(({ value, limit }) => value <= limit);
}

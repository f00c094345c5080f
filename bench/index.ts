/** What the client promises about its speed, measured: `npm run bench`, or `npm run bench -- lesson overlays`. */

export interface Row {
  name: string;
  value: number;
  unit: string;
  limit: number;
}

const GROUPS: Record<string, () => Promise<Row[]>> = {
  async bridge() {
    const { LIMITS, measureBridge } = await import('./bridge');
    const { call, rawCall, growth, longestWait, freshMemory } = await measureBridge();
    return [
      {
        name: "a classroom page's call that reads state",
        value: call / rawCall,
        unit: 'times bare',
        limit: LIMITS.call,
      },
      { name: 'kept of 10,000 calls and 8,000 pushes', value: growth, unit: 'MB', limit: LIMITS.growth },
      {
        name: `another page's call during 20 MB each way (memory for them ${freshMemory.toFixed(0)})`,
        value: longestWait,
        unit: 'ms',
        limit: LIMITS.values + freshMemory,
      },
    ];
  },
  async classroom() {
    const { LIMIT, measureEntry } = await import('./classroom');
    return [{ name: "a classroom's first script", value: await measureEntry(), unit: 'ms', limit: LIMIT }];
  },
  async downloads() {
    const { LIMITS, measureDownloads } = await import('./downloads');
    const { download, unpack, memory, call, callBesideOthers } = await measureDownloads();
    return [
      {
        name: 'a package of 500 MB, fetched and checked',
        value: download,
        unit: 'times curl',
        limit: LIMITS.curl,
      },
      { name: 'the same, unpacked', value: unpack, unit: 'times unzip', limit: LIMITS.unzip },
      { name: 'more memory of the main process', value: memory, unit: 'MB', limit: LIMITS.memory },
      {
        // Whoever writes 500 MB, the whole computer feels it.
        name: `a page's call meanwhile, 99 of 100 (beside curl and unzip ${callBesideOthers.toFixed(1)})`,
        value: call,
        unit: 'ms',
        limit: Math.max(LIMITS.call, callBesideOthers * 1.25),
      },
    ];
  },
  async film() {
    const { LIMITS, measureFilm } = await import('./film');
    const { first, seek, load, memory } = await measureFilm();
    const row = (name: string, value: number, limit: number) => ({ name, value, unit: 'times bare', limit });
    return [
      row("a downloaded lesson's first picture", first, LIMITS.first),
      row('a seek in it', seek, LIMITS.seek),
      row('processor time while it plays', load, LIMITS.load),
      { name: 'kept of an hour', value: memory, unit: 'MB', limit: LIMITS.memory },
    ];
  },
  async lesson() {
    const { LIMITS, measureLesson } = await import('./lesson');
    const { ours, bare, memory, load } = await measureLesson();
    return [
      {
        name: `a signal in the courseware (bare socket ${bare.toFixed(1)})`,
        value: ours,
        unit: 'ms',
        limit: LIMITS.signal,
      },
      { name: 'main process in a class with courseware', value: memory, unit: 'MB', limit: LIMITS.memory },
      { name: 'the same, at work', value: load, unit: '% of a core', limit: LIMITS.load },
    ];
  },
  async overlays() {
    const { LIMITS, measureOverlays } = await import('./overlays');
    const { shown, shownEmpty, empty, animated, animatedOnWeak, code, memory } = await measureOverlays();
    // A busy computer shows an empty view late too, and gives no page all its frames.
    const share = Math.min(1, empty / LIMITS.frames);
    const frame = (name: string, frames: number, wanted: number) => ({
      name: `${name} (empty page ${(1000 / empty).toFixed(1)})`,
      value: 1000 / frames,
      unit: 'ms a frame',
      limit: (1000 / (wanted * share)) * 1.1,
    });
    return [
      {
        name: `an overlay's first picture (empty view ${shownEmpty.toFixed(0)})`,
        value: shown,
        unit: 'ms',
        limit: Math.max(LIMITS.shown, 2 * shownEmpty),
      },
      frame('animations over courseware', animated, LIMITS.frames),
      frame('the same for weak computers', animatedOnWeak, LIMITS.framesOnWeak),
      { name: 'first code of the overlays, compressed', value: code, unit: 'kB', limit: LIMITS.code },
      { name: 'kept of 200 overlays', value: memory, unit: 'MB', limit: LIMITS.memory },
    ];
  },
  async shell() {
    const { LIMITS, measureMessages, measureStart } = await import('./shell');
    const start = await measureStart();
    const { call, rawCall, megabyteUp, megabyteDown } = await measureMessages();
    const limit = LIMITS.megabyte;
    return [
      {
        name: 'start to the first script',
        value: start.shell / start.bare,
        unit: 'times bare',
        limit: LIMITS.start,
      },
      { name: 'a call and its answer', value: call / rawCall, unit: 'times bare', limit: LIMITS.call },
      { name: '1 MB to the main process', value: megabyteUp, unit: 'ms', limit },
      { name: '1 MB to the page', value: megabyteDown, unit: 'ms', limit },
    ];
  },
  async 'start-up'() {
    const { LIMITS, measureStartUp } = await import('./start-up');
    const { work, block, memory } = await measureStartUp();
    return [
      { name: 'own work before the home page is asked for', value: work, unit: 'ms', limit: LIMITS.work },
      { name: 'longest block of the event loop in it', value: block, unit: 'ms', limit: LIMITS.block },
      { name: 'main process at rest', value: memory, unit: 'MB', limit: LIMITS.memory },
    ];
  },
};

export const groupNames = Object.keys(GROUPS);

/** Prints a group's rows; false when one is over its limit. */
export async function runGroup(group: string): Promise<boolean> {
  const rows = (await GROUPS[group]?.()) ?? [];
  for (const { name, value, unit, limit } of rows) {
    const number = value.toFixed(value < 10 ? 2 : 0).padStart(7);
    const verdict = value <= limit ? '' : '  TOO SLOW';
    console.log(
      `${group.padEnd(8)} ${name.padEnd(44)} ${number} ${unit} (limit ${Number(limit.toFixed(2))})${verdict}`,
    );
  }
  return rows.every(({ value, limit }) => value <= limit);
}

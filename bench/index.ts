/** What a family feels of the client's speed, measured: `npm run bench`, or `npm run bench -- lesson overlays`. */

export interface Row {
  name: string;
  value: number;
  unit: string;
  limit: number;
}

const GROUPS: Record<string, () => Promise<Row[]>> = {
  async 'start-up'() {
    const browser = await import('./browser-start');
    const { LIMIT, measureStartUp } = await import('./start-up');
    return [
      {
        name: "added to the browser's start, to the first script",
        value: await browser.measureBrowserStart(),
        unit: 'ms',
        limit: browser.LIMIT,
      },
      {
        name: 'own work before the home page is asked for',
        value: await measureStartUp(),
        unit: 'ms',
        limit: LIMIT,
      },
    ];
  },
  async classroom() {
    const { LIMIT, measureEntry } = await import('./classroom');
    return [{ name: "a classroom's first script", value: await measureEntry(), unit: 'ms', limit: LIMIT }];
  },
  async lesson() {
    const { LIMIT, measureLesson } = await import('./lesson');
    const { ours, bare } = await measureLesson();
    const name = `a signal in the courseware (bare socket ${bare.toFixed(1)})`;
    return [{ name, value: ours, unit: 'ms', limit: LIMIT }];
  },
  async overlays() {
    const { LIMITS, measureOverlays } = await import('./overlays');
    const { shown, shownEmpty, empty, animated, animatedOnWeak } = await measureOverlays();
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
  async downloads() {
    const { LIMITS, measureDownloads } = await import('./downloads');
    const { download, unpack, call, callBesideOthers } = await measureDownloads();
    return [
      {
        name: 'a package of 500 MB, fetched and checked',
        value: download,
        unit: 'times curl',
        limit: LIMITS.curl,
      },
      { name: 'the same, unpacked', value: unpack, unit: 'times unzip', limit: LIMITS.unzip },
      {
        // Whoever writes 500 MB, the whole computer feels it.
        name: `a page's call meanwhile, 99 of 100 (beside curl and unzip ${callBesideOthers.toFixed(1)})`,
        value: call,
        unit: 'ms',
        limit: Math.max(LIMITS.call, callBesideOthers * 1.25),
      },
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
      `${group.padEnd(9)} ${name.padEnd(44)} ${number} ${unit} (limit ${Number(limit.toFixed(2))})${verdict}`,
    );
  }
  return rows.every(({ value, limit }) => value <= limit);
}

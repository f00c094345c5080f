/** What rules can read: the common fields, and what has happened on the page. */
import { statsConsole } from '../console';
import { createCommonFields, type Fields } from '../records';
import { DataType, type EventType, type PageEvent, type Target } from './rule';

/** How many events of an element, or entries of a request, are kept: all of them would pile up in a lesson of hours. */
const MAX_ENTRIES = 1000;

interface DataPage {
  /** The page's route, which names it in rules and records. */
  pid: string;
  /** When it was made, in milliseconds. */
  st: number;
  /** Always 0. */
  et: number;
  /** By type and element, the oldest first. */
  events: Partial<Record<EventType, Record<string, PageEvent[]>>>;
  /** By address, the oldest first. */
  networks: Record<string, Fields[]>;
  contexts: Fields;
}

export class DataPoolManager {
  private readonly dataPool = { gl: createCommonFields(), dp: [] as DataPage[] };

  get global(): Fields {
    return this.dataPool.gl;
  }

  /** The current page's route. Empty if there is no page yet. */
  get route(): string {
    return this.getCurrentDataPage()?.pid ?? '';
  }

  getPool() {
    return this.dataPool;
  }

  createDataPage(route: string): DataPage {
    return { pid: route, st: Date.now(), et: 0, events: {}, networks: createLists(), contexts: {} };
  }

  appendDataPage(route: string): DataPage {
    const page = this.createDataPage(route);
    this.dataPool.dp.push(page);
    return page;
  }

  /** `back` counts the pages from the newest one, which is 0. */
  getDataPage(back = 0): DataPage | undefined {
    const { dp } = this.dataPool;
    return dp[dp.length - 1 - back];
  }

  getCurrentDataPage(): DataPage | undefined {
    return this.getDataPage();
  }

  setGlobal(fields: object): void {
    Object.assign(this.global, fields);
  }

  /** `kind` is one of `DataType`. An event has its type as `ty` and its element as `id`, a request its address as `uri`. */
  setData<Data extends object>(kind: number, data: Data, page = this.getCurrentDataPage()): Data {
    if (kind === DataType.Global) this.setGlobal(data);
    else if (!page) throw new Error('$cp do not exist.');
    else if (kind === DataType.Context) Object.assign(page.contexts, data);
    else if (kind === DataType.Event) {
      const event = data as unknown as PageEvent;
      page.events[event.ty] ??= createLists();
      append(page.events[event.ty]!, event.id, event);
    } else if (kind === DataType.Network) {
      const request = data as Fields;
      append(page.networks, String(request.uri), request);
    } else statsConsole.error('Invalid DataType.');
    return data;
  }

  /** The value that `target` points at, or an empty text if there is none. */
  getData(target: Target, page = this.getDataPage(target.lb)): unknown {
    return this.access(this.findSource(target, page), target.ks) ?? '';
  }

  searchEvents(type?: EventType, element = '', page = this.getCurrentDataPage()): PageEvent[] {
    return (type && page?.events[type]?.[element]) ?? [];
  }

  /** The newest of `searchEvents`. */
  searchEvent(type?: EventType, element?: string, page?: DataPage): PageEvent | undefined {
    return findNewest(this.searchEvents(type, element, page));
  }

  searchNetworks(uri = '', page = this.getCurrentDataPage()): Fields[] {
    return page?.networks[uri] ?? [];
  }

  /** The newest of `searchNetworks`. */
  searchNetwork(uri?: string, page?: DataPage): Fields | undefined {
    return findNewest(this.searchNetworks(uri, page));
  }

  /** Follows the steps into `value`. Undefined if one of them leads nowhere. */
  access(value: unknown, steps: Target['ks'] = []): unknown {
    return steps.reduce((inner, { v }) => (inner as Fields | undefined | null)?.[v], value);
  }

  private findSource({ ty, et, eid, u }: Target, page?: DataPage): unknown {
    if (ty === DataType.Global) return this.global;
    // Without a page, the searches below would look at the current one.
    if (!page) return undefined;
    if (ty === DataType.Event) return this.searchEvent(et, eid, page);
    if (ty === DataType.Network) return this.searchNetwork(u, page);
    return ty === DataType.Context ? page.contexts : undefined;
  }
}

/** A record without a prototype, because an element may be called "constructor". */
const createLists = (): Record<string, never[]> => Object.create(null);

function append<Entry>(lists: Record<string, Entry[]>, name: string, entry: Entry): void {
  lists[name] ??= [];
  if (lists[name].push(entry) > MAX_ENTRIES) lists[name].shift();
}

const findNewest = <Entry>(list: readonly Entry[]): Entry | undefined => list[list.length - 1];

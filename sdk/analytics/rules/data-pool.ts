/** What rules can read: the common fields, and what has happened on the page. */
import { commonFields, type Fields } from '../records';
import { DataType, type EventType, type PageEvent, type Target } from './rule';

const keyOf = (type?: EventType, element?: string) => `${type} ${element}`;

export class DataPoolManager {
  readonly global = commonFields();
  /** The page's name in rules and records. */
  route = '';
  /** The newest event of each type and element. Rules read no older ones, which would pile up in a lesson of hours. */
  private readonly events = new Map<string, PageEvent>();

  setGlobal(fields: Fields): void {
    Object.assign(this.global, fields);
  }

  addEvent(event: PageEvent): void {
    this.events.set(keyOf(event.ty, event.id), event);
  }

  /** The value that `target` points at, or an empty text if there is none. */
  getData(target: Target): unknown {
    let value = this.source(target);
    for (const { v } of target.ks ?? []) value = (value as Fields | undefined | null)?.[v];
    return value ?? '';
  }

  /** Undefined for other kinds of data: in apps rules also read requests and contexts, which web pages don't record. */
  private source({ ty, et, eid }: Target): unknown {
    if (ty === DataType.Global) return this.global;
    return ty === DataType.Event ? this.events.get(keyOf(et, eid)) : undefined;
  }
}

/** The types of a project's rules file, which says which events become records. */
import type { ActType, Fields } from '../records';

/** This package reports the first three. The others are for pages that report them by `setData` and `compose`. */
export type EventType =
  'viewShow' | 'viewHide' | 'click' | 'pageIn' | 'pageOut' | 'reqStart' | 'reqSucc' | 'reqFail' | 'share';

/** The kinds of data that rules can read. */
export const DataType = { Global: 1, Event: 2, Network: 3, Context: 4 } as const;

/** Where a value is found: the kind of data, and the steps into it. */
export interface Target {
  ty: number;
  /** How many pages back from the newest. Rules read the newest. */
  lb?: number;
  /** The event's type and element. */
  et?: EventType;
  eid?: string;
  /** The address of a request. */
  u?: string;
  ks?: { t: 'd' | 'a'; v: string | number }[];
}

export interface Condition {
  tar: Target;
  /** `t`: whether the value is compared as a number or as a text. `v`: what it is compared with. */
  s: { t: 'n' | 's'; v: unknown };
  /** The comparator, a name that `compare` knows. */
  c: string;
}

export interface Rule {
  /** The event that triggers it, and on which element. */
  et: EventType;
  eid: string;
  /** The routes of the pages it holds for. */
  ps: string[];
  cds?: Condition[];
  /** Fields of the record, and where their values come from. */
  fs?: { fr: Target; to: string }[];
  /** The name of its records, and a label that they carry along. */
  ln: string;
  lnc?: string;
  act: ActType;
}

export interface PageEvent {
  ty: EventType;
  id: string;
  /** The page's route. */
  pid: string;
  t: number;
  /** The element's data attributes. */
  ext: Fields;
}

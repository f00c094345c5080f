/** The types of a project's rules file, which says which events become records. */
import type { ActType, Fields } from '../records';

/** The events of a web page. Rules may name other types; those never occur here. */
export type EventType = 'viewShow' | 'viewHide' | 'click';

export const DataType = { Global: 1, Event: 2 } as const;

/** Where a value is found: the kind of data, and the steps into it. */
export interface Target {
  ty: number;
  /** The event's type and element. */
  et?: EventType;
  eid?: string;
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

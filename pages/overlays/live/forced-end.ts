import { COMMON_UI_RESIDENT_MULTIPLE, residentSingleNames } from '../../room/vocabulary/overlays';

/** Names of the views that stay when a student ends a question by force: the class itself, and overlays that stay. */
const KEPT_VIEW_NAMES: readonly string[] = [
  'courseContainer',
  'room',
  COMMON_UI_RESIDENT_MULTIPLE,
  ...residentSingleNames,
];
/** A view that a page has opened without a name has none here either. */
type Name = string | undefined;
const isKept = (name: Name = '') => KEPT_VIEW_NAMES.includes(name) || name.includes('helpCenter');

/** `names` has the names of all views by their ids. Some clients send a `Map`, others a plain record. */
export function findViewsToEnd(names: ReadonlyMap<number, Name> | Readonly<Record<number, Name>>) {
  const views = Symbol.iterator in names ? [...names] : Object.entries(names);
  return views.filter(([, name]) => !isKept(name)).map(([id, name]) => ({ id: Number(id), name }));
}

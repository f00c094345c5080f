/** The catalogue of an AI lesson, as the room page sends it, and what the menu shows of it. */

export const DOT_TYPE = { FRAME: 1, COCOS: 2, IDE: 3, SCENE: 4, BUILD: 5 } as const;
export const MENU_TYPE = { PARENT: 1, SUB: 2 } as const;
/** A passage of the video becomes current as it plays, an interaction when it runs. */
export const ANCHOR_TYPE = { VIDEO: 1, TROPHY: 2 } as const;
/** UNLOCK: the student has done the item. TEMP_UNLOCK: it isn't done, but it is open. */
export const INTERACT_LOCK = { LOCK: 0, UNLOCK: 1, TEMP_UNLOCK: 2 } as const;

export interface MenuItem {
  name?: string;
  dotType?: number;
  coverUrl?: string;
  isUnLocked?: number;
  anchorType?: number;
  interactId?: number | string;
  startTime?: number;
}
export interface MenuSection {
  type?: number;
  name?: string;
  /** In the unit of the items' `startTime`. */
  endTime?: number;
  subDir: readonly MenuItem[];
}
export interface MenuOptions {
  isShow?: boolean;
  /** Sections, or the items of a lesson without any. */
  updateList?: readonly (Partial<MenuSection> | MenuItem)[];
  currDuration?: number;
  currentInteractId?: number | string;
}
export interface Catalogue {
  /** Without sections. */
  isFlat: boolean;
  sections: readonly MenuSection[];
}
/** Indexes of a section, and of an item in it. */
export type Place = readonly [sectionIndex: number, itemIndex: number];
const NO_ITEM: Place = [-1, -1];

export const isLocked = ({ isUnLocked }: MenuItem) => Number(isUnLocked) === INTERACT_LOCK.LOCK;
const isDone = ({ isUnLocked }: MenuItem) => Number(isUnLocked) === INTERACT_LOCK.UNLOCK;
const isScene = (item?: MenuItem) => Number(item?.dotType) === DOT_TYPE.SCENE;
const isSameId = (id: unknown, otherId: unknown) => String(id) === String(otherId);
const listOf = <Entry>(value: unknown): Entry[] =>
  Array.isArray(value) ? value.filter(entry => typeof entry === 'object' && entry !== null) : [];

export function catalogueOf({ updateList }: MenuOptions): Catalogue {
  const entries = listOf<MenuSection & MenuItem>(updateList);
  if (Number(entries[0]?.type ?? MENU_TYPE.SUB) === MENU_TYPE.PARENT) {
    return { isFlat: false, sections: entries.map(entry => ({ ...entry, subDir: listOf(entry.subDir) })) };
  }
  const onlySection = { type: MENU_TYPE.SUB, name: '', endTime: Number.MAX_VALUE, subDir: entries };
  return { isFlat: true, sections: [onlySection] };
}

export function findCurrentPlace(
  { sections }: Catalogue,
  { currentInteractId, currDuration }: MenuOptions,
): Place {
  if (currentInteractId) return findInteraction(sections, currentInteractId);
  return currDuration === undefined || currDuration === null
    ? NO_ITEM
    : findPlayedPassage(sections, currDuration);
}

function findInteraction(sections: readonly MenuSection[], id: number | string): Place {
  for (const [sectionIndex, { subDir }] of sections.entries()) {
    const itemIndex = subDir.findIndex(({ interactId }) => isSameId(interactId, id));
    if (itemIndex >= 0) return [sectionIndex, itemIndex];
  }
  return NO_ITEM;
}

/** Where sections overlap the later one counts. */
function findPlayedPassage(sections: readonly MenuSection[], time: number): Place {
  let currentPlace = NO_ITEM;
  for (const [sectionIndex, { subDir, endTime }] of sections.entries()) {
    const itemIndex = subDir.findIndex(({ anchorType, startTime }, index) => {
      const end = Math.min(Number(subDir[index + 1]?.startTime ?? endTime), Number(endTime));
      return Number(anchorType) === ANCHOR_TYPE.VIDEO && Number(startTime) <= time && time < end;
    });
    if (itemIndex >= 0) currentPlace = [sectionIndex, itemIndex];
  }
  return currentPlace;
}

/** Between two scenes the items stand in a common frame. */
export function framePartOf(items: readonly MenuItem[], index: number) {
  const isFirst = index === 0 || isScene(items[index - 1]);
  const isLast = index === items.length - 1 || isScene(items[index + 1]);
  if (isFirst && isLast) return 'frame-center';
  if (isFirst) return 'top';
  return isLast ? 'bottom' : 'middle';
}

export function sectionMarkOf({ subDir }: MenuSection) {
  if (subDir.every(isDone)) return 'finish';
  return subDir.some(isDone) ? 'doing' : 'undone';
}

/** The lesson's last item is marked with a trophy, the current one with a rocket. */
export function itemMarkOf(
  { isFlat, sections }: Catalogue,
  [sectionIndex, itemIndex]: Place,
  currentPlace: Place,
) {
  const menuItem = sections[sectionIndex]!.subDir[itemIndex]!;
  const isLast =
    sectionIndex === sections.length - 1 && itemIndex === sections[sectionIndex]!.subDir.length - 1;
  if (isLast && !isFlat) return isDone(menuItem) ? 'completed' : 'incomplete';
  return sectionIndex === currentPlace[0] && itemIndex === currentPlace[1] && !isLocked(menuItem)
    ? 'rocket'
    : '';
}

/** What a click on an item does. */
export function clickActionOf(
  { isUnLocked, anchorType, interactId }: MenuItem,
  { currentInteractId }: MenuOptions,
) {
  if (isSameId(isUnLocked, INTERACT_LOCK.LOCK)) return 'locked';
  const isRunning = Boolean(currentInteractId) && isSameId(interactId, currentInteractId);
  if (isRunning && isSameId(anchorType, ANCHOR_TYPE.TROPHY)) return 'nothing';
  return isSameId(isUnLocked, INTERACT_LOCK.UNLOCK) ? 'jump' : 'nothing';
}

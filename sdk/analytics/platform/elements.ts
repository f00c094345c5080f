/** Finds the elements that a project's rules name: by class, or by a selector that begins with "#" or ".". */

export interface FoundElement {
  id: string;
  dataset: DOMStringMap;
  /** The element's index among those with the same id. */
  qmQueryIndex: number;
}

const selectorOf = (id: string) => (/^[#.]/.test(id) ? id : `.${id}`);

/** Returns `fallback` if `query` throws: an invalid selector in one rule must not stop the others. */
function withFallback<T>(query: () => T, fallback: T): T {
  try {
    return query();
  } catch {
    return fallback;
  }
}

/** The first of the rules' `ids` that matches the element, or an empty text. */
export const getEventId = (element: Element, ids: readonly string[]): string =>
  ids.find(id => withFallback(() => element.matches(selectorOf(id)), false)) ?? '';

/** The nearest watched element, from the clicked one upwards. */
export function getHitTargets(
  ids: readonly string[],
  clicked: Element,
): Omit<FoundElement, 'qmQueryIndex'> | undefined {
  for (let element: Element | null = clicked; element; element = element.parentElement) {
    const id = getEventId(element, ids);
    if (id) return { id, dataset: (element as HTMLElement).dataset };
  }
  return undefined;
}

export function getVisibleTargets(ids: readonly string[]) {
  const hit: FoundElement[] = [];
  const unhit: FoundElement[] = [];
  const noDomList: string[] = [];
  for (const id of ids) {
    const elements = withFallback(() => [...document.querySelectorAll<HTMLElement>(selectorOf(id))], []);
    if (elements.length === 0) noDomList.push(id);
    elements.forEach((element, qmQueryIndex) => {
      const list = isTargetInViewport(element.getBoundingClientRect()) ? hit : unhit;
      list.push({ id, dataset: element.dataset, qmQueryIndex });
    });
  }
  return { hit, unhit, noDomList };
}

type Rectangle = Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>;

/** True if any part of the element is in the viewport. */
export function isTargetInViewport({ left, top, width, height }: Rectangle): boolean {
  const isWithin = (start: number, length: number, end: number) => start < end && start + length > 0;
  return width > 0 && height > 0 && isWithin(left, width, innerWidth) && isWithin(top, height, innerHeight);
}

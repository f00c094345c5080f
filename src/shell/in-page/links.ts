/** Run in a frame. The link that an event is about, also one in a drawing (SVG). */
export const linkOf = (event: Event): Element | undefined =>
  event.composedPath().find(element => element instanceof Element && element.matches('a, area')) as
    | Element
    | undefined;

/** The name of the frame or window that a link or form leads, from its own attribute or from the page's `<base>`. */
export const targetOf = (attribute: string | null): string =>
  attribute || document.querySelector('base[target]')?.getAttribute('target') || '';

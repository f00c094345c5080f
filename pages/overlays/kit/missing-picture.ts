/**
 * Listens to a picture's `error` event, and hides the picture: the browser's sign for a missing one may be just as
 * large, and helps nobody.
 */
export function hideMissingPicture({ target }: Event): void {
  (target as HTMLElement | SVGElement).style.display = 'none';
}

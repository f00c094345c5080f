/** For the error event of a picture that isn't there: a sign for that, maybe as large as the picture, helps nobody. */
export function hideMissing({ target }: Event): void {
  (target as HTMLElement | SVGElement).style.display = 'none';
}

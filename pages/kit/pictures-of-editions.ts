/** From "./pictures/Orvane/launch1.jpg" style paths to the picture of an edition, or nothing where it has none. */
export function pictureOf(
  pictures: Record<string, string>,
  edition: string,
  name: string,
): string | undefined {
  return pictures[`./pictures/${edition}/${name}`];
}

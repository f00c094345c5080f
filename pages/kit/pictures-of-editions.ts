/** The picture of an edition, if there is one. `pictures` has keys such as "./pictures/Orvane/launch1.jpg". */
export function editionPictureOf(
  pictures: Record<string, string>,
  edition: string,
  name: string,
): string | undefined {
  return pictures[`./pictures/${edition}/${name}`];
}

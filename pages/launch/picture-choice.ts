import { editionPictureOf } from '../kit/pictures-of-editions';

const MAIN_EDITION = 'Orvane';
const NEXT_INDEX_KEY = 'imageIndex';

/** The main edition has two pictures, which alternate from one start to the next; the others have one. */
export function choosePicture(
  pictures: Record<string, string>,
  edition: string,
  storage: Pick<Storage, 'getItem' | 'setItem'>,
): string | undefined {
  if (edition !== MAIN_EDITION) return editionPictureOf(pictures, edition, 'launch.png');
  const index = Number(storage.getItem(NEXT_INDEX_KEY)) === 1 ? 1 : 0;
  storage.setItem(NEXT_INDEX_KEY, String((index + 1) % 2));
  return editionPictureOf(pictures, edition, `launch${index + 1}.jpg`);
}

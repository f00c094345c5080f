import { LocalCommonData } from '../../../base/class-data/local-common-data';
import { StoreDocument } from '../../../base/store/store-document';

/** Class data for a page that gets none from the client. It has the same members, but is neither shared nor stored. */
export function ownClassData(start: Readonly<Record<string, unknown>>): LocalCommonData {
  const data = new LocalCommonData(new StoreDocument());
  for (const [name, value] of Object.entries(start)) data.setGeneralData(name, value);
  return data;
}

import { LocalCommonData } from '../../../base/class-data/local-common-data';
import { StoreDocument } from '../../../base/store/store-document';

/** Class data for a page that the client gives none: with the same members, but the page alone has it and forgets it. */
export function ownClassData(start: Readonly<Record<string, unknown>>): LocalCommonData {
  const data = new LocalCommonData(new StoreDocument());
  for (const [name, value] of Object.entries(start)) data.setGeneralData(name, value);
  return data;
}

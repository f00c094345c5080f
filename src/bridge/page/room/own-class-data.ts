import { COMMONDATA_CACHE_PREFIX } from '../../../base/class-data/common-store';
import { LocalCommonData } from '../../../base/class-data/local-common-data';
import { maskSecrets } from '../../../base/log/mask-secrets';
import { StoreDocument } from '../../../base/store/store-document';

/** Class data for a page that gets none from the client. It has the same members, but is neither shared nor stored. */
export function createOwnClassData(initialData: Readonly<Record<string, unknown>>): LocalCommonData {
  const store = new StoreDocument();
  const data = new LocalCommonData(store);
  for (const [name, value] of Object.entries(initialData)) data.setGeneralData(name, value);
  store.onChange(({ key }) => {
    const name = key.replace(COMMONDATA_CACHE_PREFIX, '');
    // The mask goes by names, so the value is masked as a member, and then taken out of its record.
    const maskedText = maskSecrets({ [name]: data.getGeneralData(name) });
    console.log(
      `[CommonData]: base数据${name}被设置为`,
      maskedText.slice(JSON.stringify(name).length + 2, -1),
    );
  });
  return data;
}

/** Parameters in the address of an older page. */
const query = new URLSearchParams(location.search);

/** Null if the address has no such parameter. A "+" is read as a space, unlike on the offline home page. */
export const getUrlParam = (name: string): string | null => query.get(name);

/** The client's version; 0 when the address lacks it. */
export const VERSION_CODE = Number(getUrlParam('versionCode'));

/** Where the service's pictures lie. A setting of the deployment. */
export interface PictureHosts {
  main: string;
  test: string;
  /** One of several, by its number. */
  numbered(number: string): string;
  questions: string;
}

const isWhole = (value: string) => /^https?:\/\/.*\.(jpe?g|png|gif|bmp)$/i.test(value);

/** The address of a picture of which only the id is known. */
export function qelImgSrc(
  value: string,
  hosts: PictureHosts,
  prefix?: string,
  isAlternate?: boolean,
): string {
  if (!value || isWhole(value)) return value;
  return (
    placeOf(value, hosts, prefix, isAlternate) + value + (/jpg|jpeg|png|gif|bmp/.test(value) ? '' : '.jpg')
  );
}

/** Nothing when the id doesn't begin with the name of a host. */
export function hostOf(id: string, hosts: Omit<PictureHosts, 'questions'>): string | undefined {
  if (id.startsWith('qel_')) return hosts.main;
  if (id.startsWith('qa_')) return hosts.test;
  const [, number] = /^qel(\d+)_/.exec(id) ?? [];
  return number && hosts.numbered(number);
}

function placeOf(value: string, hosts: PictureHosts, prefix?: string, isAlternate?: boolean): string {
  const host = hostOf(value, hosts);
  if (host) return host;
  return prefix || `${hosts.questions}qasite/${isAlternate === true ? 'pic' : 'abpic'}/item/`;
}

/** Where the service's pictures lie: a setting of the deployment. */
export interface PictureHosts {
  main: string;
  test: string;
  /** One of several hosts that have numbers. */
  numbered(number: string): string;
}

/** Undefined if the id doesn't begin with a host's name. */
export function hostOf(id: string, hosts: PictureHosts): string | undefined {
  if (id.startsWith('qel_')) return hosts.main;
  if (id.startsWith('qa_')) return hosts.test;
  const [, number] = /^qel(\d+)_/.exec(id) ?? [];
  return number && hosts.numbered(number);
}

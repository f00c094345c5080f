/** Functions of higher layers that this folder calls. `app/wiring.ts` passes them in. */
export interface DownloadUpcalls {
  /**
   * `query` chooses the host to download from. `clean` is called after a failure: all hosts are then checked again. If one
   * has fallen silent in the middle of a file, `silentUrl` is that file's address, and other hosts are chosen first.
   */
  cdn: { query(url: string): Promise<string>; clean(silentUrl?: string): void };
}

export const upcalls: DownloadUpcalls = { cdn: { query: async url => url, clean: () => {} } };

export function connectDownloads(functions: DownloadUpcalls): void {
  Object.assign(upcalls, functions);
}

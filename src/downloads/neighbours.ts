/** What downloads need of the layers above them. */
export interface DownloadNeighbours {
  /** `query` chooses the host to download from. `clean` is called after a failure: all hosts are then checked again. */
  cdn: { query(url: string): Promise<string>; clean(): void };
}

export const neighbours: DownloadNeighbours = { cdn: { query: async url => url, clean: () => {} } };

export function connectDownloads(given: DownloadNeighbours): void {
  Object.assign(neighbours, given);
}

/** What downloads need of the layers above them. */
export interface DownloadNeighbours {
  /** Chooses the host to fetch from; `clean` after a failure, so that hosts have to prove themselves again. */
  cdn: { query(url: string): Promise<string>; clean(): void };
}

export const neighbours: DownloadNeighbours = { cdn: { query: async url => url, clean: () => {} } };

export function connectDownloads(given: DownloadNeighbours): void {
  Object.assign(neighbours, given);
}

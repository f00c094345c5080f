/** A file request or its answer for the log, without what is in the file. */
export const describeRequest = (request: unknown): string =>
  JSON.stringify(request, (key, value) => (key === 'content' ? undefined : value)).slice(0, 1000);

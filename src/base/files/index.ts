/** Archives and files under one name, for business code. The client's own code imports the files that it needs. */
export * as fs2 from 'node:fs';
export { compress, decompress } from './archives';
export * from './file-system';

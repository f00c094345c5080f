/** Archives and files under one name. */
export * as fs2 from 'node:fs';
export { compress, decompress } from '../files/archives';
export * from '../files/file-system';

/** Node's file functions, the client's own, and archives, in one module. */
export * as fs2 from 'node:fs';
export { compress, decompress } from '../files/archives';
export * from '../files/file-system';

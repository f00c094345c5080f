/**
 * The files that courseware may use: all that is fetched for lessons, and the folders that the student has for pictures.
 * Nothing in them starts by itself, and no page that may do more comes from there.
 */
import { resolve } from 'node:path';
import { localData } from '../base/store/local-data';
import { pathStrFormat } from '../base/tools/paths';
import { APP_USER_LOCAL_TEMP_PATH } from '../config';
import { isInside } from '../shell/network/allowed-files';
import { FILE_DIR, qelliveprotocol } from '../vocabulary';
import { protocolConvert } from './schemes/protocol-convert';

const { screenShot, desktop, documents, vrellDocument } = FILE_DIR;
const PICTURES = [screenShot, desktop, documents, vrellDocument];

/** Takes a path or an address, as pages write them. */
export function isLessonFile(name: unknown): boolean {
  if (typeof name !== 'string') return false;
  // Some readers take "\\" for a separator on every system.
  const address = name.replaceAll('\\', '/');
  const path = address.startsWith(`${qelliveprotocol}:`)
    ? protocolConvert._convert2filepath(address)
    : pathStrFormat(address);
  const chosen = PICTURES.map(key => localData.get(key)).filter(folder => typeof folder === 'string');
  return [APP_USER_LOCAL_TEMP_PATH, ...chosen].some(folder => folder && isInside(folder, resolve(path)));
}

import { type Entry, getFileNameLowLevel, validateFileName } from 'yauzl';

const UTF8_FLAG = 0x800;
/** Id of an extra field in which some programs store the name a second time, in UTF-8. */
const UNICODE_PATH_FIELD = 0x7075;

const utf8 = new TextDecoder('utf-8', { fatal: true });
const gbk = new TextDecoder('gbk');

/**
 * The name of an entry that was read with `decodeStrings: false`. Chinese computers with Windows pack names in GBK and
 * don't say so. Fails for names that are absolute or lead upwards.
 */
export function nameOfEntry(entry: Entry): string {
  const { generalPurposeBitFlag, fileNameRaw, extraFields } = entry;
  const isEncodingKnown =
    generalPurposeBitFlag & UTF8_FLAG || extraFields.some(({ id }) => id === UNICODE_PATH_FIELD);
  const name = isEncodingKnown
    ? getFileNameLowLevel(generalPurposeBitFlag, fileNameRaw, extraFields, false)
    : decodeByGuess(fileNameRaw).replaceAll('\\', '/');
  const fault = validateFileName(name);
  if (fault) throw new Error(fault);
  return name;
}

function decodeByGuess(name: Buffer): string {
  try {
    return utf8.decode(name);
  } catch {
    return gbk.decode(name);
  }
}

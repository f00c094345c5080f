/** Files of packages, as pages of games and courseware read them. */
import { IpcLog } from '../../base/log/logger';
import { messageOf } from '../../base/tools/failures';
import { protocolConvert } from '../../network';
import type { TextReading, V2HandleResult } from '../../vocabulary/contracts/second-generation';
import { fileReader, listNames } from './file-primitives';

/** Lists the names in a folder. The page names the folder by its address. */
export async function listAssets(address: string): Promise<{ path: string; children: string[] }[]> {
  try {
    const names = await listNames(address && protocolConvert._convert2filepath(address));
    return [{ path: address, children: names.map(name => `./${name}`) }];
  } catch (error) {
    IpcLog.error(`AssetsCheck error:  pathSt=${address} msg=${messageOf(error)}`);
    return [];
  }
}

/** `funcName` is the name by which the page has asked. After a failure `content` is empty. */
export async function readFileForPage(
  funcName: string,
  { filePath, opts }: TextReading,
): Promise<V2HandleResult<{ content: string }>> {
  const { status, message, content } = await fileReader(filePath, opts as object);
  return { funcName, arg: {}, errNo: status, errMsg: message, data: { content: String(content) } };
}

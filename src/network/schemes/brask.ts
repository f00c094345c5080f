/** `brask`: downloaded courseware and code-editor files, named by a token anywhere in the address. */
import { createReadStream } from 'node:fs';
import { join } from 'node:path';
import { APP_USER_LOCAL_TEMP_PATH } from '../../config';
import { network } from '../../shell';
import { createCoursewareHeaders, findFile, LOCAL_RESOURCE_FOLDERS, splitAtToken } from '../local-files';

/** Without game-engine courseware, which is served over loopback only. */
const BRASK_FOLDERS = LOCAL_RESOURCE_FOLDERS.filter(([token]) => !token.startsWith('cocos_'));

/** "brask://x/y/courseware_local_app/pkg/a.css?t=1" is Courseware/app/pkg/a.css of the user temp folder. */
export function findBraskFile(tempFolder: string, url: string): string | null {
  const match = splitAtToken(url, BRASK_FOLDERS);
  if (!match) return null;
  return findFile(join(tempFolder, match.folder), match.rest.split('?', 1)[0]!);
}

export function _initProtocol(): void {
  network.schemes.handleStream('brask', async url => {
    const filePath = findBraskFile(APP_USER_LOCAL_TEMP_PATH, url);
    if (!filePath) return null;
    console.log(filePath);
    return { headers: createCoursewareHeaders(url), data: createReadStream(filePath) };
  });
}

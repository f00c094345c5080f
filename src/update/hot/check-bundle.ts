import { createHash } from 'node:crypto';
import { checkArchive } from '../../base/files/resource-archive';
import { readJSON } from '../../base/store/whole-files';
import { messageOf } from '../../base/tools/failures';
import { checkSignature, type Trust } from '../signature';
import { HotUpdateError, runOrFailAs } from './hot-update-error';
import { type Manifest, updatePaths } from './resources';
import type { WorkerLog } from './worker-log';

/**
 * Checks an update, and returns its manifest. The manifest has the digest of the archive's header, and the header has
 * the digests of all files. The signature counts only if `trust` is given. `onManifest` is called even if the manifest
 * belongs to another archive.
 */
export async function diffMd5(
  folder: string,
  log: WorkerLog,
  trust: Trust = {},
  onManifest?: (manifest: Manifest) => void,
): Promise<Manifest> {
  log.info('开始获取下载asar文件的md5值');
  const { archive: archivePath, manifest: manifestPath } = updatePaths(folder);
  let header: string;
  let manifest: Manifest | null;
  try {
    header = checkArchive(archivePath);
    manifest = (await readJSON(manifestPath)) as Manifest | null;
  } catch (error) {
    log.error(`校验asar文件完整性失败${messageOf(error)}`);
    throw new HotUpdateError('diffError', error);
  }
  if (manifest) onManifest?.(manifest);
  const digest = digestOf(header, 'md5');
  if (digest !== manifest?.md5) throw new HotUpdateError('diffError', '验证md5失败');
  await runOrFailAs('diffError', () => checkSignature(manifest, digestOf(header, 'sha256'), trust));
  log.info(`校验asar文件完整性成功: ${digest}, ${manifest.md5}`);
  return manifest;
}

const digestOf = (text: string, kind: 'md5' | 'sha256') => createHash(kind).update(text).digest('hex');

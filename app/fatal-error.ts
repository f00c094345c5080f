/** What the client does when it can't go on. */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { inBackground } from '../src/base/log/background';
import { localData } from '../src/base/store/local-data';
import { application, desktop } from '../src/shell';
import { ShellError } from '../src/shell/tools/errors';
import { LocalDataKey } from '../src/vocabulary';

/** A browser that dies again within this time will not do better at the next start. */
const LOST_AGAIN_MS = 60_000;

/** A nearly full disk still takes a tiny file. */
const ENOUGH_BYTES = 100_000;

const SENTENCES = {
  'no-browser': '浏览器无法启动，请安装或更新浏览器后重新启动软件哦',
  'disk-full': '磁盘空间不足，请清理磁盘后重新启动软件哦',
  'not-writable': '软件无法保存数据，请检查数据文件夹的权限后重新启动软件哦',
  broken: '数据异常，请重新启动软件哦',
};
type Reason = keyof typeof SENTENCES;

const REASONS: Partial<Record<string, Reason>> = {
  ENOSPC: 'disk-full',
  EDQUOT: 'disk-full',
  EROFS: 'not-writable',
  EACCES: 'not-writable',
  EPERM: 'not-writable',
};

let startsAgain = false;

/** Tells the student why the client closes; the box stays when the client has gone. */
export function showFatalError(error: unknown): void {
  if (startsAgain) return;
  const text = SENTENCES[reasonOf(error)];
  inBackground('error box', desktop.showErrorBox('提示', text));
}

/** A browser that can't write its profile doesn't say so: what the folder says counts first. */
function reasonOf(error: unknown): Reason {
  const reason = REASONS[errorOfFolder(application.getPath('userData'))];
  if (reason) return reason;
  return error instanceof ShellError && error.kind === 'engine' ? 'no-browser' : 'broken';
}

/** The system's code for why nothing can be written there; "" when something can. */
function errorOfFolder(folder: string): string {
  const path = join(folder, 'write-test');
  try {
    mkdirSync(folder, { recursive: true });
    writeFileSync(path, Buffer.alloc(ENOUGH_BYTES));
    return '';
  } catch (error) {
    return (error as NodeJS.ErrnoException).code ?? '';
  } finally {
    rmSync(path, { force: true });
  }
}

/** The browser has died, and all windows with it: the client starts again by itself, once. Answers whether it does. */
export function recoverFromLostBrowser(): boolean {
  const elapsed = Date.now() - Number(localData.get(LocalDataKey.BROWSER_LOST_AT) ?? 0);
  localData.set(LocalDataKey.BROWSER_LOST_AT, Date.now());
  startsAgain = Math.abs(elapsed) > LOST_AGAIN_MS;
  if (startsAgain) application.relaunch();
  else showFatalError(new Error('the browser dies again and again'));
  return startsAgain;
}

/** Screenshots that the student takes of a lesson: their folder, and how one is taken of an element of the page. */
import { formatDate } from '../../sdk/front-utils/format-date';
import { FilePlugIn } from './file-plug-in';
import { DacetClient } from './host';
import { createNaClModule } from './plug-ins/plug-in';

const FOLDER_KEY = 'cachePath';
const plugIn = new FilePlugIn(handler => createNaClModule({ kind: 'download', handler }));

/**
 * Asks the client to make the folder, and stores its path. Until the answer is there, the path that an earlier page has
 * stored is used.
 */
export async function getImgDir(): Promise<void> {
  const answer = await plugIn.request<{ getImgDir: string }>('getImgDir', { type: 'init' }, 'getImgDir');
  localStorage.setItem(FOLDER_KEY, answer.getImgDir);
}

export function createPicturePath(name: number | string = Date.now()): string {
  const folder = localStorage.getItem(FOLDER_KEY) ?? '';
  return `${folder}${/[\\/]$/.test(folder) ? '' : '\\'}${name}.jpg`;
}

const FLASH_MS = { delay: 100, duration: 100 };

/** The client answers with "RetScreenShot". */
export async function captureElement(selector: string): Promise<void> {
  const box = document.querySelector(selector)!.getBoundingClientRect();
  const { left, top, right, bottom, width, height } = box;
  if (!localStorage.getItem(FOLDER_KEY)) await getImgDir();
  const flash = document.createElement('div');
  Object.assign(flash.style, { position: 'fixed', zIndex: 9999, background: '#fff', opacity: 0.8 });
  Object.assign(flash.style, {
    left: `${left}px`,
    top: `${top}px`,
    width: `${width}px`,
    height: `${height}px`,
  });
  document.body.append(flash);
  await flash.animate({ opacity: [0.8, 0] }, FLASH_MS).finished;
  flash.remove();
  const path = createPicturePath(formatDate(new Date(), 'yyyy-MM-dd-hhmmss'));
  DacetClient.invokeMethod('ScreenShot', path, ...[left, top, right, bottom].map(Math.round));
}

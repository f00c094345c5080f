/** The folder for pictures that the student takes of a lesson. The client has it made and tells where it is. */
import { FilePlugIn } from './file-plug-in';
import { createNaClModule } from './plug-ins/plug-in';

const FOLDER = 'cachePath';
const plugIn = new FilePlugIn(handler => createNaClModule({ kind: 'download', handler }));
plugIn.on<{ getImgDir: string }>('getImgDir', answer => localStorage.setItem(FOLDER, answer.getImgDir));

/** What an earlier page has stored counts until the answer comes. */
export const getImgDir = (): void => plugIn.send('getImgDir', { type: 'init' }, 'getImgDir');

export const screenshotFolder = (): string => localStorage.getItem(FOLDER) ?? '';

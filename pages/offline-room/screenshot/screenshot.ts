/** Saves screenshots of the courseware in the student's folder for them, below one with the lesson's name. */
import { formatDate } from '../../../sdk/front-utils/format-date';
import type { OfflineRoomHost } from '../host';

export const SaveFrameResult = { success: '0', failure: '-9982' } as const;
const MESSAGES: Readonly<Record<string, string>> = {
  [SaveFrameResult.failure]: '截图失败，无访问权限，请切换笔记截屏保存路径',
};
const FILE_NAME_FORMAT = 'yyyyMMddhhmmss';
/** Characters that the client removes from the names of folders. */
const PUNCTUATION = /[!-/:-@[\]^_`{-~·！￥…（）—《》？：“”【】、；‘，。]/g;

/** `data` is the picture as Base64 text. */
export interface Screenshot {
  data?: string;
  errNo: string;
  errStr: string;
}
interface FrameSaver {
  saveVideoFrame(frame: { path: string; width: number; height: number; flag: boolean }): unknown;
}

export class ScreenshotService {
  constructor(
    private readonly invokeMethod: OfflineRoomHost['invokeMethod'],
    /** Where the client draws the film below the page, only the player has its picture. */
    private readonly player?: FrameSaver,
  ) {}

  async getBase64({ lessonName }: { lessonName: string }): Promise<Screenshot> {
    if (this.player) return this.saveByPlayer(this.player, lessonName);
    const data = await this.getOldBase64({ lessonName });
    return data
      ? { data, errNo: SaveFrameResult.success, errStr: '' }
      : { errNo: SaveFrameResult.failure, errStr: '截图遇到未知异常，请检查权限和截图路径' };
  }

  /** Lets the client take the screenshot. */
  async getOldBase64({ lessonName }: { lessonName: string }): Promise<string | undefined> {
    try {
      const folder = await this.getPath();
      if (!folder) {
        console.warn('获取截图路径失败');
        return undefined;
      }
      const { left, top, width, height } = measureCourseware();
      document.body.classList.add('photographed');
      await waitForPaint();
      const answer = await this.invokeMethod.screenShot!({
        saveTo: `${folder}${lessonName.replace(/[\\/]/g, '')}\\`,
        fileName: formatDate(new Date(), FILE_NAME_FORMAT),
        fileType: 'PNG',
        rect: { x: Math.round(left), y: Math.round(top), width, height },
        containerType: 'browserWindow',
        containerName: 'room',
      });
      return answer.isScreenShotSuccess === 0 ? answer.base64 : undefined;
    } catch (error) {
      console.error('Screenshot has error', error);
      return undefined;
    } finally {
      document.body.classList.remove('photographed');
    }
  }

  async getPath(): Promise<string | undefined> {
    return (await this.invokeMethod.getScreenShotPath?.()) as string | undefined;
  }

  private async saveByPlayer(player: FrameSaver, lessonName: string): Promise<Screenshot> {
    const createFailure = (errStr: string, errNo: string = SaveFrameResult.failure) => ({ errNo, errStr });
    try {
      const folder = await this.getPath();
      if (!folder) return createFailure('截图失败, 请检查是否存在截图路径');
      const path = `${folder}${lessonName.replace(PUNCTUATION, '')}\\${formatDate(new Date(), FILE_NAME_FORMAT)}.png`;
      const { width, height } = measureCourseware();
      const result = String(await player.saveVideoFrame({ path, width, height, flag: false }));
      if (result !== SaveFrameResult.success)
        return createFailure(MESSAGES[result] ?? '截图失败，请重试', result);
      const data = (await this.invokeMethod.readFileAsBase64!(path)) as string | null;
      return data
        ? { data, errNo: SaveFrameResult.success, errStr: 'success' }
        : createFailure('截图失败，获取不到截图数据');
    } catch (error) {
      console.error('D3D', error);
      return createFailure('截图失败, 请检查是否存在截图路径');
    }
  }
}

const measureCourseware = () => document.getElementById('courseware-block')!.getBoundingClientRect();

/** Waits for two frames: the screen then shows the page as it is now. */
const waitForPaint = () =>
  new Promise(resolve => requestAnimationFrame(() => requestAnimationFrame(resolve)));

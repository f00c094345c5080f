import { inBackground } from '../../base/log/background';
import { GoClassRoomLog } from '../../base/log/logger';
import { windowAdapter } from '../../home/window-adapter';
import { desktop } from '../../shell';
import { toast } from '../../windows/overlays/toast';
import { showHome } from './home-return';

const READING_TIME_MS = 4000;

/** Why a class can't be entered, for the log and for the student. */
const REASONS = {
  rules: { logText: '双云检测失败', sentence: '暂时进不了教室，请检查网络后再试一次' },
  /** The update window is open and says the rest. */
  update: { logText: '更新检测： 需要更新', sentence: '' },
  window: { logText: '教室窗口未打开', sentence: '教室没能打开，请关闭其他窗口后再试一次' },
  lost: { logText: '教室意外关闭', sentence: '教室意外关闭了，请重新进入' },
  request: { logText: '进教室参数无法识别', sentence: '没有找到这间教室，请从课程列表重新进入' },
} as const;
export type Refusal = keyof typeof REASONS;

/** Shows the home page, whatever was on the screen before, and tells the student why the class can't be entered. */
export function refuseEntry(reason: Refusal): void {
  const { logText, sentence } = REASONS[reason];
  GoClassRoomLog.error('goClassRoom error: ', logText);
  showHome();
  if (sentence) showToastAtHome(sentence);
}

/** Shows the home page and an error box. For requests that are invalid, which is not the student's fault. */
export function showBrokenRequest(text: string): void {
  GoClassRoomLog.error('进教室异常', text);
  showHome();
  if (desktop.has('error-box')) inBackground('error box', desktop.showErrorBox('进教室异常', text));
  else showToastAtHome(text);
}

/**
 * Tells a student at home that the class opens within `waitMs`. A student who comes from another room sees the splash
 * instead, and would read the notice only when back at home.
 */
export function showWaitNotice(waitMs: number): void {
  const isAtHome = windowAdapter.beforeClassMainWindow()?.isVisible();
  if (isAtHome) showToastAtHome('正在进入教室，请稍等', waitMs);
}

function showToastAtHome(msg: string, duration = READING_TIME_MS): void {
  const home = windowAdapter.beforeClassMainWindow();
  if (!home || home.isDestroyed) return;
  const whenShown = toast.create({ page: home.page, window: home }, { msg, duration });
  inBackground('refusal', whenShown);
}

import { inBackground } from '../src/base/log/background';
import { desktop } from '../src/shell';

const SENTENCES = {
  'no-browser': '浏览器无法启动，请安装或更新浏览器后重新启动软件哦',
  broken: '数据异常，请重新启动软件哦',
};

/** Whoever sits before the client learns why it vanishes; the box stays when the client has gone. */
export function showFatalError(reason: keyof typeof SENTENCES): void {
  inBackground('last words', desktop.showErrorBox('提示', SENTENCES[reason]));
}

/** The view that this page lies in: as large as the window while there is something to see, else of no size at all. */
import type { ViewIdentifier } from '../../../src/vocabulary/contracts/second-generation';
import { parseJson } from '../../../src/vocabulary/parse-json';
import { getFullContentSize, type OverlayHost } from './host';
import { overlayLog } from './logger';
import type { AiUIInjectMessage } from './vocabulary';

export class OwnView {
  /** The view's id and name, as the room page last sent them. */
  pageInfo: ViewIdentifier = {};
  private lastFullSize = { width: 0, height: 0 };

  constructor(
    private readonly host: OverlayHost,
    private readonly pageName: 'common' | 'menu',
  ) {}

  /** Keeps the view's id and name if the message has them, and returns the rest of the message. */
  readMessage(message: AiUIInjectMessage | string): AiUIInjectMessage {
    const parsedMessage = typeof message === 'string' ? parseMessage(message) : message;
    const { id = this.pageInfo.id, name = this.pageInfo.name, type, params } = parsedMessage;
    overlayLog.info('UIInject', id, name, type, params);
    this.pageInfo = { id, name } as ViewIdentifier;
    if (type === 'detect') overlayLog.info(`[detect] common-ui 常驻容器成功创建 ${name}`);
    return { type, params };
  }

  async grow(): Promise<void> {
    const bounding = await this.host.bvManager.getBounding(this.pageInfo);
    if (bounding && bounding.width > 0 && bounding.height > 0) {
      overlayLog.info(`[${this.pageName}] 已经最大，不用变大`);
      return;
    }
    const { width, height } = await this.measureFullSize();
    const fullBounding = { x: 0, y: 0, width, height };
    await this.host.bvManager.setDefaultSizeBrowserView({ ...this.pageInfo, bounding: fullBounding });
  }

  async shrink(): Promise<void> {
    if (!(await this.isMini())) await this.host.bvManager.setMiniSizeBrowserView(this.pageInfo);
  }

  async close(): Promise<void> {
    if (!(await this.isMini())) await this.host.bvManager.destroyBrowserView(this.pageInfo);
  }

  private async isMini(): Promise<boolean> {
    const bounding = await this.host.bvManager.getBounding(this.pageInfo);
    const isMini = bounding?.width === 0 && bounding.height === 0;
    if (isMini) overlayLog.info(`[${this.pageName}] 已经最小，不用变小`);
    return isMini;
  }

  /** The student may have changed the window's size since the last overlay. */
  private async measureFullSize() {
    const { width, height } = await getFullContentSize(this.host);
    if (width && height) this.lastFullSize = { width, height };
    return this.lastFullSize;
  }
}

/** A message that can't be read changes nothing. */
const parseMessage = (text: string): AiUIInjectMessage =>
  Object(parseJson(text, {}, error => overlayLog.error('e', error)));

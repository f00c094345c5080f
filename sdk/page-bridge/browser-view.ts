import type {
  ViewBounding,
  ViewIdentifier,
  ViewRequest,
} from '../../src/vocabulary/contracts/second-generation';
import type { HostV2 } from './host-objects';
import { JSBridage } from './js-bridage';

export const BridgeBrowserViewState = { Init: 'Init', Loaded: 'Loaded', Destroy: 'Destroy' } as const;
export type BridgeBrowserViewState = keyof typeof BridgeBrowserViewState;

const BOUNDING_LOG = '[FE_更新BV区域]:';

/**
 * One view of the client's window. It is made at once, and an operation that comes before its answer names no view yet.
 * What the host answers is handed on: `errNo` is 0 where it went well.
 */
export class BridgeBrowserView {
  id: number | undefined = -1;
  name: string | undefined = '';
  private state: BridgeBrowserViewState = 'Init';
  private place: ViewBounding | undefined = { x: 0, y: 0, width: 0, height: 0 };
  private address: string | undefined = '';
  private window: { bwId?: number; bwName?: string } = { bwId: -1, bwName: '' };

  constructor(
    options: ViewRequest,
    private readonly host: Pick<HostV2, 'bvManager'> | undefined = JSBridage.apiV2,
  ) {
    reported(this.create(options));
  }

  get status(): BridgeBrowserViewState {
    return this.state;
  }
  get bwId(): number | undefined {
    return this.window.bwId;
  }
  get bwName(): string | undefined {
    return this.window.bwName;
  }
  /** Changes once the host has answered, as `url` does. */
  get bounding(): ViewBounding | undefined {
    return this.place;
  }
  set bounding(rect: ViewBounding) {
    reported(this.updateBounding(rect));
  }
  get url(): string | undefined {
    return this.address;
  }
  set url(url: string) {
    reported(this.updateURL(url));
  }

  async create(options: ViewRequest): Promise<void> {
    const answer = await this.views.createBrowserView(options);
    if (!answer.data) throw new Error(`the view "${options.name}" was not made: ${answer.errMsg}`);
    const { url, name, id, bounding } = answer.data;
    const { bwId, bwName } = answer.data as typeof this.window;
    this.address = url;
    this.name = name;
    this.id = id;
    this.place = bounding;
    this.window = { bwId, bwName };
    this.state = 'Loaded';
    log('[FE_创建BV]:', answer);
  }

  async destory() {
    const answer = log('[FE_销毁BV]:', await this.views.destroyBrowserView(this.identifier));
    this.state = 'Destroy';
    return answer;
  }

  /** Whole numbers only: anything else asks for nothing. */
  async updateBounding(rect: ViewBounding) {
    if (!Object.values(rect).every(Number.isInteger)) {
      console.log(`${BOUNDING_LOG}${JSON.stringify(rect)}_区域值不符合规范，区域值必须为正整数`);
      return undefined;
    }
    const answer = await this.views.updateBrowserView({ ...this.identifier, bounding: rect });
    this.place = rect;
    return log(BOUNDING_LOG, answer);
  }

  async updateURL(url: string) {
    const answer = await this.views.updateBrowserView({ ...this.identifier, url });
    this.address = url;
    return log(BOUNDING_LOG, answer);
  }

  async show() {
    return log('[FE_展示BV]:', await this.setStatus('show'));
  }

  async hide() {
    return log('[FE_隐藏BV]:', await this.setStatus('hide'));
  }

  async setTop() {
    return log('[FE_置顶BV]:', await this.views.setTopBrowserView(this.name ?? ''));
  }

  /** The answer's `insertedKey` takes the style sheet out again. */
  async inesertCss(cssCode: string) {
    return this.views.insertCssToBrowserView({ ...this.identifier, cssCode });
  }

  async removeInsertedCss(key: string) {
    return this.views.removeBrowserViewInsertedCss({ ...this.identifier, key });
  }

  /** What the script results in stays there. */
  async executeJavaScript(code: string) {
    return this.views.executeJavaScript({ ...this.identifier, code });
  }

  private get identifier(): ViewIdentifier {
    return { id: this.id, name: this.name };
  }

  private get views(): HostV2['bvManager'] {
    if (!this.host?.bvManager) throw new Error('this page has no host that makes views');
    return this.host.bvManager;
  }

  private setStatus(status: 'show' | 'hide') {
    return this.views.setBrowserViewStatus({ ...this.identifier, status });
  }
}

function log<Answer>(what: string, answer: Answer): Answer {
  console.log(what + JSON.stringify(answer));
  return answer;
}

/** For what nobody waits for: a failure leaves a line. */
function reported(work: Promise<unknown>): void {
  work.catch(error => console.error('[BridgeBrowserView]', error));
}

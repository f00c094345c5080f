import type {
  ViewBounding,
  ViewIdentifier,
  ViewRequest,
} from '../../src/vocabulary/contracts/second-generation';
import type { HostV2 } from './host-objects';
import { JSBridage } from './js-bridage';

export const BridgeBrowserViewState = { Init: 'Init', Loaded: 'Loaded', Destroy: 'Destroy' } as const;
export type BridgeBrowserViewState = keyof typeof BridgeBrowserViewState;

const BOUNDING_LABEL = '[FE_更新BV区域]:';

/**
 * A view in the client's window. The constructor asks the client to make it; wait until `status` is `Loaded` before
 * you call a method, which can't name the view earlier. Methods resolve to the client's answer: its `errNo` is 0 on
 * success.
 */
export class BridgeBrowserView {
  id: number | undefined = -1;
  name: string | undefined = '';
  private state: BridgeBrowserViewState = 'Init';
  private currentBounding: ViewBounding | undefined = { x: 0, y: 0, width: 0, height: 0 };
  private currentUrl: string | undefined = '';
  private windowInfo: { bwId?: number; bwName?: string } = { bwId: -1, bwName: '' };

  constructor(
    options: ViewRequest,
    private readonly host: Pick<HostV2, 'bvManager'> | undefined = JSBridage.apiV2,
  ) {
    logFailure(this.create(options));
  }

  /** `Init` until the client has made the view, then `Loaded`, and `Destroy` after `destory`. */
  get status(): BridgeBrowserViewState {
    return this.state;
  }
  get bwId(): number | undefined {
    return this.windowInfo.bwId;
  }
  get bwName(): string | undefined {
    return this.windowInfo.bwName;
  }
  /** The view's rectangle. A new value can be read only after the client has answered; the same holds for `url`. */
  get bounding(): ViewBounding | undefined {
    return this.currentBounding;
  }
  set bounding(rect: ViewBounding) {
    logFailure(this.updateBounding(rect));
  }
  get url(): string | undefined {
    return this.currentUrl;
  }
  set url(url: string) {
    logFailure(this.updateURL(url));
  }

  /** Asks the client to make the view. The constructor does this already. */
  async create(options: ViewRequest): Promise<void> {
    const answer = await this.views.createBrowserView(options);
    if (!answer.data) throw new Error(`the view "${options.name}" was not made: ${answer.errMsg}`);
    const { url, name, id, bounding } = answer.data;
    const { bwId, bwName } = answer.data as typeof this.windowInfo;
    this.currentUrl = url;
    this.name = name;
    this.id = id;
    this.currentBounding = bounding;
    this.windowInfo = { bwId, bwName };
    this.state = 'Loaded';
    log('[FE_创建BV]:', answer);
  }

  /** Closes the view. */
  async destory() {
    const answer = log('[FE_销毁BV]:', await this.views.destroyBrowserView(this.identifier));
    this.state = 'Destroy';
    return answer;
  }

  /** Moves and resizes the view. Takes whole numbers only: with others it sends nothing and resolves to undefined. */
  async updateBounding(rect: ViewBounding) {
    if (!Object.values(rect).every(Number.isInteger)) {
      console.log(`${BOUNDING_LABEL}${JSON.stringify(rect)}_区域值不符合规范，区域值必须为正整数`);
      return undefined;
    }
    const answer = await this.views.updateBrowserView({ ...this.identifier, bounding: rect });
    this.currentBounding = rect;
    return log(BOUNDING_LABEL, answer);
  }

  /** Opens another page in the view. */
  async updateURL(url: string) {
    const answer = await this.views.updateBrowserView({ ...this.identifier, url });
    this.currentUrl = url;
    return log(BOUNDING_LABEL, answer);
  }

  async show() {
    return log('[FE_展示BV]:', await this.setStatus('show'));
  }

  async hide() {
    return log('[FE_隐藏BV]:', await this.setStatus('hide'));
  }

  /** Puts the view above the other views of its window. */
  async setTop() {
    return log('[FE_置顶BV]:', await this.views.setTopBrowserView(this.name ?? ''));
  }

  /** Adds a style sheet to the view's page. `removeInsertedCss` takes the answer's `insertedKey` to remove it. */
  async inesertCss(cssCode: string) {
    return this.views.insertCssToBrowserView({ ...this.identifier, cssCode });
  }

  async removeInsertedCss(key: string) {
    return this.views.removeBrowserViewInsertedCss({ ...this.identifier, key });
  }

  /** Runs a script in the view's page. The answer doesn't hold the script's result. */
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

function log<Answer>(label: string, answer: Answer): Answer {
  console.log(label + JSON.stringify(answer));
  return answer;
}

/** Logs the failure of work that nobody awaits, so that it is no unhandled rejection. */
function logFailure(work: Promise<unknown>): void {
  work.catch(error => console.error('[BridgeBrowserView]', error));
}

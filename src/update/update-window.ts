import { join } from 'node:path';
import { inBackground } from '../base/log/background';
import { renderProtocol, runtimeConfig, STATIC_PATH } from '../config';
import { windowAdapter } from '../home/window-adapter';
import type { PushTarget } from '../vocabulary/contracts/channel';
import type { UpdatePushes } from '../vocabulary/contracts/update';
import { bridgeScript } from '../windows/bridge-scripts';
import { DRAWING_LIMIT_MS, whenDrawn } from '../windows/page-content';
import { WindowController } from '../windows/window-controller';

const { appName, appTitle, icon } = runtimeConfig;
const SIZE = { width: 760, height: 560, minWidth: 760, minHeight: 560 };

/** The two generations of windows show the same offer by pages of their own. */
const APPEARANCES = {
  new: {
    title: '升级窗口',
    address: renderProtocol.update_new,
    settings: { isolation: true, bridge: bridgeScript('shell-page') },
    reportName: 'update',
  },
  old: {
    title: appTitle,
    address: renderProtocol.update,
    settings: {
      isolation: false,
      bridge: bridgeScript('older-update', () => ({ runtimeConfig })),
    },
    reportName: encodeURIComponent('升级窗口'),
  },
} as const;

/** Closing it ends the client: the home window is hidden meanwhile. */
export class UpdateWindow extends WindowController {
  constructor() {
    super('update');
  }

  private get appearance() {
    return APPEARANCES[windowAdapter.home.generation];
  }

  /** `onShown` is called when the student sees it; `onLost` when its page can't be shown, or not any more. */
  open({ onShown, onLost }: { onShown(): void; onLost(): void }): void {
    const { title, address, settings } = this.appearance;
    const window = this._create({ ...SIZE, title, icon: join(STATIC_PATH, icon) }, settings);
    window.page.on('did-finish-load', () => {
      window.show();
      window.focus();
      this.send('update:currentAppName', appName);
      const whenVisible = window.whenShown().then(() => whenDrawn(window.page, DRAWING_LIMIT_MS));
      inBackground('update window in sight', whenVisible.then(onShown));
    });
    window.page.on('did-fail-load', onLost);
    window.page.on('process-gone', onLost);
    this._listener();
    this._loadURL(address);
  }

  send<Name extends keyof UpdatePushes>(channel: Name, ...values: Parameters<UpdatePushes[Name]>): void {
    if (!this.isOpen) return;
    const page: PushTarget<UpdatePushes> = this.currentWindow.page;
    page.send(channel, ...values);
  }

  override apmReport(fields: Record<string, unknown>): void {
    super.apmReport({ name: this.appearance.reportName, ...fields });
  }
}

import { join } from 'node:path';
import { ShellApplication } from './application/application';
import { ShellDesktop } from './desktop/desktop';
import { ShellPower } from './desktop/power';
import { FileRegistry, WindowsRegistry } from './desktop/registry';
import { WindowsPower } from './desktop/windows/power';
import type { RunningEngine } from './engine/engine-start';
import { startEngine } from './engine/launcher';
import { RESERVED_HOST } from './engine/reserved-addresses';
import { MessageRegistry } from './messages/messages';
import { ShellNetwork } from './network/network';
import type { Power, Registry, Shell } from './types';
import { createHostPageHtml } from './windows/host-page';
import { WindowManager } from './windows/window-manager';

/** Builds the parts of the shell and joins them. */
export class DesktopShell implements Shell {
  readonly application = new ShellApplication();
  readonly messages = new MessageRegistry();
  readonly windows = new WindowManager(this.messages, {
    onPageGone: (page, details) => this.application.emit('page-process-gone', page, details),
    isTrustedUrl: url => this.network.isTrustedUrl(url),
    isCourseware: url => this.network.isCourseware(url),
  });
  readonly network: ShellNetwork = new ShellNetwork({
    getCacheFolder: () => this.application.cacheFolder,
    getUserAgent: () => this.windows.defaultUserAgent,
    onCertificateRefused: (details, error) =>
      this.application.emit('certificate-error', details.page, details.url, error, () => {}),
  });
  readonly desktop = new ShellDesktop({
    programs: this.application.children,
    getAppUserModelId: () => this.application.appUserModelId,
  });
  readonly power: Power =
    process.platform === 'win32' ? new WindowsPower() : new ShellPower(this.application.children);
  readonly registry: Registry =
    process.platform === 'win32'
      ? new WindowsRegistry()
      : new FileRegistry(() => join(this.application.getPath('userData'), 'registry.json'));

  constructor() {
    this.network.reserve(RESERVED_HOST, request => this.windows.answerShellRequest(request));
    this.application.connect({
      startEngine: options => startEngine(options, createHostPageHtml()),
      readEngineSettings: () => this.network.readEngineSettings(),
      attach: engine => this.attach(engine),
      closeWindows: () => this.windows.closeAll(),
    });
  }

  /** The windows are attached last: they open the first page, which network and desktop must follow from its start. */
  async attach(engine: RunningEngine): Promise<void> {
    this.network.attach(engine, this.windows);
    this.desktop.attach(engine);
    await this.windows.attach(engine);
  }
}

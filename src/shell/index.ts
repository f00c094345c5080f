import { join } from 'node:path';
import { ShellApplication } from './application/application';
import { ShellDesktop } from './desktop/desktop';
import { ShellPower } from './desktop/power';
import { FileRegistry, WindowsRegistry } from './desktop/registry';
import { startEngine } from './engine/launcher';
import { MessageRegistry } from './messages/messages';
import { ShellNetwork } from './network/network';
import type { Desktop, Network, Power, Registry, Shell } from './types';
import { RESERVED_HOST } from './windows/host-page';
import { WindowManager } from './windows/window-manager';

const messageRegistry = new MessageRegistry();
const windowManager = new WindowManager(messageRegistry);
const shellApplication = new ShellApplication();
const shellNetwork = new ShellNetwork({
  profile: () => shellApplication.profile,
  userAgent: () => windowManager.defaultUserAgent,
  certificateRefused: (details, error) =>
    shellApplication.emit('certificate-error', details.page, details.url, error, () => {}),
});
const shellDesktop = new ShellDesktop({
  programs: shellApplication.children,
  appUserModelId: () => shellApplication.appUserModelId,
});

shellNetwork.reserve(RESERVED_HOST, request => windowManager.answerReserved(request));
windowManager.onCreated = window => shellApplication.emit('window-created', window);
shellApplication.connect({
  startEngine,
  engineSettings: () => shellNetwork.engineSettings(),
  attach: async engine => {
    shellNetwork.attach(engine, windowManager);
    shellDesktop.attach(engine);
    await windowManager.attach(engine);
  },
  closeWindows: () => windowManager.closeAll(),
});

export const application: Shell['application'] = shellApplication;
export const windows: Shell['windows'] = windowManager;
export const messages: Shell['messages'] = messageRegistry;
export const network: Network = shellNetwork;
export const desktop: Desktop = shellDesktop;
export const power: Power = new ShellPower(shellApplication.children);
export const registry: Registry =
  process.platform === 'win32'
    ? new WindowsRegistry()
    : new FileRegistry(() => join(shellApplication.getPath('userData'), 'registry.json'));

export const shell: Shell = { application, windows, messages, network, desktop, power, registry };

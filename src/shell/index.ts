import { ShellApplication } from './application/application';
import { startEngine } from './engine/launcher';
import { MessageRegistry } from './messages/messages';
import { ShellNetwork } from './network/network';
import type { Network, Shell } from './types';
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

shellNetwork.reserve(RESERVED_HOST, request => windowManager.answerReserved(request));
windowManager.onCreated = window => shellApplication.emit('window-created', window);
shellApplication.connect({
  startEngine,
  engineSettings: () => shellNetwork.engineSettings(),
  attach: async engine => {
    shellNetwork.attach(engine, windowManager);
    await windowManager.attach(engine);
  },
  closeWindows: () => windowManager.closeAll(),
});

export const application: Shell['application'] = shellApplication;
export const windows: Shell['windows'] = windowManager;
export const messages: Shell['messages'] = messageRegistry;
export const network: Network = shellNetwork;

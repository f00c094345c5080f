/** Hands each folder what it needs of those above it. Empty functions stand where a service is still to come. */
import { inBackground } from '../src/base/background';
import { connectBase } from '../src/base/neighbours';
import { connectBridge } from '../src/bridge/host/neighbours';
import { apmTool } from '../src/monitoring/apm';
import { localLoadManager } from '../src/network';
import { grayControl } from '../src/settings/gray-control';
import type { SignInServices } from './core-listeners';
import { handleLogin, handleLogout } from './sign-in';
import { AppBusinessManager } from './stage-machine';

export const appManager = new AppBusinessManager({
  goClassRoom: { execute: () => {} },
  exitRoom: { execute: () => {} },
  submodules: [],
  localLoadManager,
});

export const signInServices: SignInServices = { startPreDownload: () => {}, startRooms: () => {} };

export const hotUpdate = {
  toUpdate: async () => {},
  abort: () => {},
  onAppQuit: () => {},
};

connectBase({
  log2APMV2: point => apmTool._log2APMV2(point as Parameters<typeof apmTool._log2APMV2>[0]),
  setInitConfig: () => grayControl.setInitConfig(),
});

connectBridge({
  handleLogin,
  handleLogout,
  entryHandle: (entry, args) => inBackground('class entry', appManager.entryHandle(entry, args)),
  localModules: localLoadManager,
});

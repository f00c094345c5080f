import type { IpcRenderUIDialogEvent } from '../../src/vocabulary/channels';
import type { DacetHost } from './dacet-client';

export interface QCefClient {
  addEventListener(channel: string, listener: (event: unknown, ...values: unknown[]) => void): void;
  removeEventListener(channel: string, listener: (event: unknown, ...values: unknown[]) => void): void;
  callMethod(channel: string, ...values: unknown[]): void;
}

/** The host objects that the bridge scripts put into the client's own pages, as far as these pages use them. */
interface HostObjects {
  QCefClient?: QCefClient;
  EV2Client?: {
    appConfig?: { appName?: string; appTitle?: string };
    invokeMethod?: { errorRefresh(): void };
  };
  DacetClient?: Pick<DacetHost, 'invokeMethod'> & { BeforeClassBvManager?: { closeBV(): void } };
  UIChannel?: {
    dialogEvent(button: IpcRenderUIDialogEvent): void;
    dialogEvents: typeof IpcRenderUIDialogEvent;
  };
}

/** Look its members up at each use: those that a page doesn't have are undefined. */
export const hostObjects = globalThis as unknown as HostObjects;

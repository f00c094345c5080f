import { ProtocolLog } from '../../base/log/logger';
import { APP_USER_LOCAL_TEMP_PATH, VOLUME_METER_PATH } from '../../config';
import { network } from '../../shell';
import { PC_SCHEMES } from '../../vocabulary';
import * as brask from './brask';
import { containerProtocol } from './container-protocol';
import { type ProtocolService, protocolInstance } from './protocol-service';

/** Puts the client's own URL schemes in place: declared before the shell is ready, answered from then on. */
export class ProtocolManager {
  constructor(
    private readonly service: ProtocolService,
    private readonly readySteps: readonly (() => void)[],
  ) {}

  _bootstrap(): Promise<void> {
    return this.service.init(PC_SCHEMES);
  }

  /** Each on its own: one that fails must not leave the client without its pages. */
  _whenAppReady(): void {
    const pageSchemeSteps = ['vedozeroz', 'qelwasm'].map(
      scheme => () => this.service.interceptCustomFileProtocol(scheme),
    );
    for (const runStep of [...this.readySteps, ...pageSchemeSteps]) {
      try {
        runStep();
      } catch (error) {
        ProtocolLog.error(
          'ProtocolManager _whenAppReady error',
          error instanceof Error ? error.message : error,
        );
      }
    }
  }
}

export const protocolManager = new ProtocolManager(protocolInstance, [
  () => containerProtocol._initProtocol(),
  brask._initProtocol,
  // Pages get paths of a lesson's packages and of pictures that they have taken, and show pictures from there.
  () => network.allowFiles(APP_USER_LOCAL_TEMP_PATH),
  () => network.allowFiles(VOLUME_METER_PATH),
]);

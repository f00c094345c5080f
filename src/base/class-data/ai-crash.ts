/**
 * The room's AI library reports how far it has come. When the page crashes while the library starts, or while it
 * handles its first data, the library stays off in the classes that follow, until one has ended in the normal way.
 */
import { AiCrashLog } from '../log/logger';
import { commonData } from './common-data';

export const Stage = { uninit: -1, beforInit: 0, init: 1, onDataOnce: 2, onDataTwice: 3 } as const;
export const AI_CRASH_ENABLED = 1;
export const AI_CRASH_DISABLED = 0;

const DANGEROUS_STAGES: readonly unknown[] = [Stage.beforInit, Stage.onDataOnce];

const log = (message: string, ...data: unknown[]) => AiCrashLog.info(`[AI CRASH]: ${message}`, ...data);

export const HandleAiCrash = {
  /** The room's page has crashed. */
  saveAiCrash(): void {
    const stage = commonData.getAiStatus();
    log('saveAiCrash', stage);
    if (DANGEROUS_STAGES.includes(stage)) commonData.setAiCrash(AI_CRASH_ENABLED);
    commonData.setAiStatus(Stage.uninit);
  },

  /** The student has left the class. */
  removeAiCrash(): void {
    log('removeAiCrash commonData');
    commonData.setAiCrash(AI_CRASH_DISABLED);
    commonData.setAiStatus(Stage.uninit);
  },
};

import type { PagePort } from '../../../shell/page';
import type { EV2Client } from '../room/ev2-client';
import type { PageData } from '../room/page-data';
import { createAiLibrary } from './ai-library';
import { createMediaDevices } from './media-devices';
import { createPlayers } from './players';

export type ViewMedia = ReturnType<typeof createViewMedia>;

/** What only the views of a classroom have: players, devices, and the place of the AI model. */
export function createViewMedia({ invokeMethod }: EV2Client, data: PageData, port: PagePort) {
  const host = { invokeMethod, getSwitches: () => data.common.getGrayConfig(), port };
  const secondGeneration = createPlayers(host, 2);
  const library = createAiLibrary({
    invokeMethod,
    get common() {
      return data.common;
    },
  });
  return {
    QELPLAYER: secondGeneration,
    QELPLAYERV2: secondGeneration,
    QELPLAYERV4: createPlayers(host, 3),
    // There is no model for macOS.
    AILib: navigator.userAgent.includes('Macintosh') ? ({} as typeof library) : library,
    MediaDevices: createMediaDevices(port),
  };
}

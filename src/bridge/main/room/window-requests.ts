import { localData } from '../../../base/store/local-data';
import type { Window } from '../../../shell/types';
import { LocalDataKey } from '../../../vocabulary';
import type { windowRequests } from '../../../vocabulary/contracts/second-generation';
import { fillsScreen } from '../../../windows/whole-screen';
import { toggleMaximized } from '../window-actions';
import { enveloped, Members, type RoomHandlers } from './room-call';

const failing = { isUnguarded: true };

export const windowHandlers: RoomHandlers<typeof windowRequests> = {
  EV2Max: enveloped(({ window }) => ({ isFullScreen: toggleRoomSize(window) })),
  EV2Mini: enveloped(({ window }) => window.minimize()),
  EV2IsMax: enveloped(({ window }) => new Members({ isMax: !fillsScreen(window) }), failing),
  EV2GetContentSize: enveloped(({ room, window }) => window && room?.getContentSize(), failing),
  EV2SetBrowserViewResetZoom: enveloped(({ room, window }) => window && room?.setBrowserViewResetZoom()),
  ErrorRefresh: enveloped(({ window }) => window.close(), failing),
  EV2IsSupportEyepro: enveloped(() => ({ IsSupport: true, EyeState: true })),
  EV2EyeproMode: enveloped(({ room, window }, options) => window && room?.eyeMode(options), failing),
  Ev2SetBvFocus: ({ views }, view) => views.setBrowserViewFocus(view),
};

/** Pages read in the store how the room was last shown. */
function toggleRoomSize(window: Window): boolean {
  const fills = toggleMaximized(window);
  localData.set(LocalDataKey.IS_MAX, String(fills));
  return fills;
}

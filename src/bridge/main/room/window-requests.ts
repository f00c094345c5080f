import { inBackground } from '../../../base/log/background';
import { localData } from '../../../base/store/local-data';
import { NORMAL_SIZE } from '../../../config';
import { mayCall } from '../../../network/rights';
import type { Window } from '../../../shell/types';
import { LocalDataKey } from '../../../vocabulary';
import type { windowRequests } from '../../../vocabulary/contracts/second-generation';
import { fillsScreen } from '../../../windows/whole-screen';
import { toggleMaximized } from '../window-actions';
import { AnswerMembers, enveloped, type RoomCall, type RoomHandlers } from './room-call';

const REJECTS_ON_FAILURE = { rejectsOnFailure: true };

export const windowHandlers: RoomHandlers<typeof windowRequests> = {
  EV2Max: enveloped(({ window }) => ({ isFullScreen: toggleRoomSize(window) })),
  EV2Mini: enveloped(({ window }) => window.minimize()),
  EV2IsMax: enveloped(({ window }) => new AnswerMembers({ isMax: !fillsScreen(window) }), REJECTS_ON_FAILURE),
  EV2GetContentSize: enveloped(({ room, window }) => window && room?.getContentSize(), REJECTS_ON_FAILURE),
  EV2SetBrowserViewResetZoom: enveloped(({ room, window }) => window && room?.setBrowserViewResetZoom()),
  ErrorRefresh: enveloped(leaveErrorPage, REJECTS_ON_FAILURE),
  EV2IsSupportEyepro: enveloped(() => ({ IsSupport: true, EyeState: true })),
  EV2EyeproMode: enveloped(
    ({ room, window }, options) => window && room?.eyeMode(options),
    REJECTS_ON_FAILURE,
  ),
  Ev2SetBvFocus: ({ views }, view) => views.setBrowserViewFocus(view),
};

/**
 * Leaves an error page. Only a page that may control the window closes it. Courseware that has led its view to an
 * unsafe address goes back or loses the view, and the class goes on.
 */
function leaveErrorPage({ window, views, event, channel }: RoomCall): void {
  const { page } = event;
  if (mayCall({ action: 'controlling' }, channel, event)) window.close();
  else if (page.canGoBack()) page.goBack();
  else inBackground('page of courseware', views.destroyBrowserView({ id: page.id }));
}

/** Maximises or restores the room's window, and stores the result, because pages read it from the store. */
function toggleRoomSize(window: Window): boolean {
  // Rooms open with a larger minimum, which would also be the restored window's height.
  window.setMinimumSize(NORMAL_SIZE.width, NORMAL_SIZE.height);
  const isMaximized = toggleMaximized(window);
  localData.set(LocalDataKey.IS_MAX, String(isMaximized));
  return isMaximized;
}

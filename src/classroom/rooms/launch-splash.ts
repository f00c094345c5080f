import { inBackground } from '../../base/log/background';
import { ROOM_COLOR, renderProtocol, studentAppConfig } from '../../config';
import { windows } from '../../shell';
import type { View, Window } from '../../shell/types';
import { configurationScript } from '../../windows/bridge-scripts';

/** A room that takes longer than this is covered by the splash. */
export const SPLASH_AFTER_MS = 700;
export const SPLASH_LIMIT_MS = 5000;
/** The business type of the sister brand, which has a splash of its own. As a number, 3 gets the usual splash. */
const VRELL_BIZ_TYPE = '3';

export interface SplashOptions {
  /** The room that is being loaded. */
  remoteWin: Window;
  bizType?: unknown;
  /** The colour behind the picture. */
  transparent?: string;
  /** Pixels. Without them, the splash fills the room's window. */
  width?: number;
  height?: number;
}

/** A moving picture over a room whose page is still on its way, for five seconds at most. There is one at a time. */
export class RoomLaunchBW {
  private splash: View | undefined;
  private room: Window | undefined;
  private timer: NodeJS.Timeout | undefined;

  /** Calls `onShow` when the picture can be seen. */
  launch(
    { remoteWin, bizType = '', transparent = ROOM_COLOR, ...size }: SplashOptions,
    onShow?: () => void,
  ): void {
    if (this.room === remoteWin) return;
    this.destroy();
    const splash = windows.createView({
      userAgent: studentAppConfig._getUserAgent(),
      bridge: configurationScript,
    });
    this.splash = splash;
    this.room = remoteWin;
    splash.setBounds({ x: 0, y: 0, ...remoteWin.getContentSize(), ...size });
    // The room's window takes the size of the screen when it is shown. The picture must grow with it, or it would jump.
    if (!size.width) splash.fillWindow();
    splash.setBackgroundColor(transparent);
    if (onShow) splash.page.once('dom-ready', onShow);
    remoteWin.addView(splash);
    remoteWin.show();
    this.endIfPageComesFirst(remoteWin);
    remoteWin.once('closed', () => this.room === remoteWin && this.destroy());
    const address =
      bizType === VRELL_BIZ_TYPE ? renderProtocol.loading_goClass_vrell : renderProtocol.loading_goClass;
    // Fails when the room's page is there first, which ends the splash. That happens often.
    splash.page.loadURL(address).catch(() => {});
    this.timer = setTimeout(() => this.destroy(), SPLASH_LIMIT_MS);
  }

  /** Ends the splash if the page is there before the student sees the window: the splash would be over in a moment. */
  private endIfPageComesFirst(room: Window): void {
    let isSeen = false;
    const waitUntilSeen = async () => {
      await room.whenShown();
      isSeen = true;
    };
    inBackground('splash over a room', waitUntilSeen());
    room.page.once('dom-ready', () => !isSeen && this.room === room && this.destroy());
  }

  /** Reveals the room. */
  destroy(): void {
    clearTimeout(this.timer);
    const { splash, room } = this;
    this.splash = undefined;
    this.room = undefined;
    if (room && !room.isDestroyed) {
      room.show();
      room.setSkipTaskbar(false);
    }
    splash?.destroy();
  }
}

export const roomSplash = new RoomLaunchBW();

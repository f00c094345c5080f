/**
 * Names on the message channels between pages and the main process that both ends need as values. Both must agree byte
 * for byte, odd capitals included. The channels themselves stand in `contracts`.
 */
import { enumOf, type ValueOf } from './table';

/** The buttons of a native dialog. */
export const IpcRenderUIDialogEvent = {
  CloseBtnClick: 'closeBtnClick',
  ConfirmBtnClick: 'confirmBtnClick',
  RightCloseBtnClick: 'rightCloseBtnClick',
} as const;
export type IpcRenderUIDialogEvent = ValueOf<typeof IpcRenderUIDialogEvent>;

/** Events of the first-generation bus: pages ask by these names and are answered by them. */
export const BusEvent = enumOf('FileManagerChannel', 'IpcLectureDownloadChannel');

/** Kind of addressee of a message on the second-generation event bus. */
export const TargetType = {
  BW: 'browserWindow',
  BV: 'browserView',
  MAINPROCESS: 'mainProcess',
} as const;
export type TargetType = ValueOf<typeof TargetType>;

/** The two fixed addressees; any other name is that of a view. */
export const TargetName = { PARENT: 'parent', MAINPROCESS: 'mainProcess' } as const;
export type TargetName = ValueOf<typeof TargetName>;

/**
 * The channel that carries an event from one page to others. The client's own events use the bare name, so that no page
 * can pass its event off as the client's.
 */
export const channelOfPageEvent = (name: string): string => `page:${name}`;

export const IpcChannelEventName = {
  /** A child view relays a page's plug-in action to the room view. */
  FEH5PLUGIN: '__h5PluginAction__',
} as const;

/** Actions for dialogs, sharing, payment, comments and chats. */
import type { Data, Handler } from '../native/reply';
import {
  actionForReply,
  actionWithData,
  actionWithReply,
  check,
  type DataWith,
  fixedAction,
  requireData,
  requireField,
  requireHandler,
  sendChecked,
} from './action';

const NO_CALLBACK = 'callback is not function';

export const toast = actionWithData<DataWith<'text'>>(
  'toast',
  requireField('text', 'toast text is undefined', false),
);

export interface DialogOptions {
  description?: string;
  /** The text of the only button. If it is set, the dialog has no negative and no positive button. */
  neutralText?: string;
  negativeText?: string;
  positiveText?: string;
  cancelOutside?: unknown;
}

/** Shows a dialog of the app. `handler` is called with the app's reply. */
export function showDialog(options: DialogOptions, handler?: Handler): void {
  const { description, neutralText, negativeText, positiveText, cancelOutside } = options ?? {};
  const buttons = neutralText ? { neutralText } : { negativeText, positiveText };
  sendChecked('showDialog', [], { description, ...buttons, cancelOutside }, handler);
}

const doNothing = () => {};
/** Asks the student to sign in again; with `needCallBack` 1 the reply's `res` is 1 when that is done. */
export function reLoginDialog(data: DataWith<'needCallBack', 0 | 1>, handler?: Handler): void {
  const needsHandler = data?.needCallBack === 1;
  const checks = [
    check(() => needsHandler || data?.needCallBack === 0, 'errstr is undefined'),
    check(() => !needsHandler || typeof handler === 'function', 'errstr is undefined'),
  ];
  sendChecked('reLoginDialog', checks, data, handler ?? doNothing);
}

/** Shares what `data` describes. `is_share` counts only as the text "true": apps don't know the boolean. */
export function share(data: Data, handler?: Handler): void {
  const isShare = data?.is_share === 'true';
  if (data && !data.is_cache && !isShare) data.is_share = 'false';
  const action = data?.is_cache ? 'showCacheActivityShare' : isShare ? 'show_share' : 'share';
  sendChecked(action, [requireData('share param is undefined')], data, handler);
}

export const showCalendar = (data: Data = {}, handler?: Handler) =>
  sendChecked('AddToCalendarWebAction', [requireData('calendarWeb data is required', false)], data, handler);
export const interceptSaveAddress = (data: Data = {}) =>
  sendChecked('afterSaveAddressAction', [requireData('parameter is undefined!', false)], data);

export const commentReply = actionWithReply<DataWith<'atNickname'>>(
  'commentReply',
  requireField('atNickname', 'atNickname is undefined'),
  requireHandler(NO_CALLBACK),
);
export const teacherCommentDetail = actionWithData<DataWith<'url' | 'msgId'>>(
  'teacherMessageDetail',
  check(data => data?.url && data.msgId, 'url or msgId is undefined'),
);
export const chatWithRobot = actionWithData<DataWith<'url' | 'fr'>>(
  'openRobotChat',
  requireField('url', 'chat url is undefined', false),
  requireField('fr', 'chat fr is undefined', false),
);

export const commonPay = actionWithReply(
  'liveCommonFePayPay',
  requireData('options is undefined', false),
  requireHandler(NO_CALLBACK, false),
);
export const rechargeCoin = (coins: { studyCoin: unknown }) =>
  sendChecked('liveFePayRecharge', [requireField('studyCoin', 'studyCoin is undefined', false)], {
    studyCoin: coins?.studyCoin,
  });
/** Opens the page for paying. `ablePayZero`: the course may cost nothing. */
export const redirectToPayPage = (options: { useFePayUrl: unknown; ablePayZero?: unknown }) =>
  sendChecked(
    options?.ablePayZero ? 'payLiveCourse' : 'payLiveCourseWith',
    [requireField('useFePayUrl', 'useFePayUrl is undefined')],
    { useFePayUrl: options?.useFePayUrl },
  );

export const showRealNameAlert = actionForReply('liveShowRealNameAlert', requireHandler(NO_CALLBACK, false));
export const saveUserInformation = actionWithReply(
  'liveSavePhoneToContact',
  requireData('liveSavePhoneToContact data is required', false),
);
export const gotoBindPhone = actionForReply('goBindPhone', requireHandler(NO_CALLBACK));
export const callPhoneKeyboard = actionWithData<DataWith<'phone'>>(
  'dial',
  requireField('phone', 'phone is undefined'),
);
export const photoQuestion = fixedAction('openCamera');
export const photoUpload = actionWithReply<Data | undefined>(
  'cameraUpload',
  requireHandler('callback is not a function'),
);

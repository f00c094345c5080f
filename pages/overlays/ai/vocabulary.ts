/** Messages between the room page of an AI class and the page with its overlays. */
import { enumOf, type ValueOf } from '../../../src/vocabulary/table';

/**
 * "Loading" and "Abnormal" draw nothing, but cover the lesson, so that the student can't click in it. "detect" is no
 * overlay: it only tells the page the id and name of its view.
 */
export const COMMON_UI_TYPE = enumOf(
  'Loading',
  'Abnormal',
  'Feedback',
  'EnhancedFeedback',
  'Classover',
  'Menu',
  'detect',
);
export type COMMON_UI_TYPE = ValueOf<typeof COMMON_UI_TYPE>;
export type OverlayType = Exclude<COMMON_UI_TYPE, 'detect'>;

export const isOverlayType = (type: unknown): type is OverlayType =>
  typeof type === 'string' && type !== COMMON_UI_TYPE.detect && Object.hasOwn(COMMON_UI_TYPE, type);

/** How long a closing overlay still moves. Milliseconds. */
export const CLOSE_DELAY = { Menu: 200 } as const satisfies Partial<Record<OverlayType, number>>;

/** The one argument of `UIInject`, also as JSON text. `id` and `name` are those of the view that the page lies in. */
export interface AiUIInjectMessage {
  id?: number | string;
  name?: string;
  type?: string;
  params?: object;
}

export const COMMON_UI_ON_ROOM = enumOf(
  'COMMON_UI_CLOSE',
  'MENU_CHANGE',
  'CLASSOVER_ALIGN',
  'CLASSOVER_EXIT',
  'ABNORMAL_REFRESH',
);

export const COMMON_UI_ON_PAGE = {
  CLOSE: 'COMMON_UI_PAGE_CLOSE',
  SET_MENU_ACTIVE_INFO: 'COMMON_UI_PAGE_SET_MENU_PAGE_INFO',
} as const;

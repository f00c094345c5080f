import type { Rectangle, Size } from '../../shell/types';
import { MODAL_TYPE } from '../../vocabulary';
import type { ToastOptions } from '../../vocabulary/contracts/overlays';

const MARGIN = 20;
const MODAL_SIZE = { width: 355, height: 200 };
const TOAST_HEIGHT = 60;
const LOADING_TOAST_SIZE = { width: 80, height: 106 };
const TOAST_LETTER_WIDTH = 20;
const TOAST_PADDING = 88;

const roundBounds = (x: number, y: number, width: number, height: number): Rectangle => ({
  x: Math.round(x),
  y: Math.round(y),
  width: Math.round(width),
  height: Math.round(height),
});

/** With a mask the dialog's view covers the whole window, else it has the size of its box and its shadow. */
export function calculateDialogBounds(content: Size, hasMask: boolean, type: number | undefined): Rectangle {
  if (hasMask) return roundBounds(0, 0, content.width, content.height);
  const width = Math.min(MODAL_SIZE.width, content.width - MARGIN) + 2 * MARGIN;
  const height = Math.min(MODAL_SIZE.height, content.height - MARGIN) + 2 * MARGIN;
  // In this type, a picture sticks out of the box. The view is made higher for it, at its lower edge.
  const pictureHeight = type === MODAL_TYPE.ImgDialog ? 2 * MARGIN : 0;
  return roundBounds(
    (content.width - width) / 2,
    (content.height - height) / 2,
    width,
    height + pictureHeight,
  );
}

export function calculateToastBounds(
  content: Size,
  { msg = '', loading, position = {} }: ToastOptions,
): Rectangle {
  const size = loading
    ? LOADING_TOAST_SIZE
    : { width: TOAST_LETTER_WIDTH * String(msg).length + TOAST_PADDING, height: TOAST_HEIGHT };
  const width = Math.min(size.width, content.width - MARGIN) + 2 * MARGIN;
  const height = Math.min(size.height, content.height - MARGIN) + MARGIN;
  const left = readPercentage(position.left);
  const top = readPercentage(position.top);
  const x = left === 50 ? (content.width - width) / 2 : (content.width * left) / 100;
  const y = top === 50 ? (content.height - height) / 2 : (content.height * top) / 100;
  return roundBounds(x, y - MARGIN, width, height);
}

/** The first number in the text. */
function readPercentage(text = '50%'): number {
  return Number(/\d+(\.\d+)?/.exec(text)?.[0] ?? 0);
}

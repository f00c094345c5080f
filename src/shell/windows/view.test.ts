import { expect, test } from 'vitest';
import { resizeBounds, ShellView } from './view';

const sizeBefore = { width: 1000, height: 500 };
const sizeAfter = { width: 1200, height: 400 };
const viewBounds = { x: 100, y: 50, width: 500, height: 250 };

test.each([
  ['keeps its place and size if it is not set to follow its window', {}, viewBounds],
  [
    'grows and shrinks by as much as its window',
    { width: true, height: true },
    { x: 100, y: 50, width: 700, height: 150 },
  ],
  [
    'keeps its proportion to the window',
    { horizontal: true, vertical: true },
    { x: 120, y: 40, width: 600, height: 200 },
  ],
  [
    'keeps its proportion to the window if it is set to do both',
    { width: true, height: true, horizontal: true, vertical: true },
    { x: 120, y: 40, width: 600, height: 200 },
  ],
])('a view %s', (_name, autoResize, expected) => {
  expect(resizeBounds(viewBounds, autoResize, sizeBefore, sizeAfter)).toEqual(expected);
});

test('a view never gets a negative size', () => {
  expect(resizeBounds(viewBounds, { width: true }, sizeBefore, { width: 100, height: 500 }).width).toBe(0);
});

test.each<[what: string, width: number, change: (grow: () => void, view: ShellView) => void]>([
  ['that is hidden while its window grows fills it again when it returns', 1920, grow => grow()],
  [
    'that is placed before its window grows also fills it again',
    1920,
    (grow, view) => {
      view.setBounds({ x: 0, y: 0, width: 1024, height: 768 });
      grow();
    },
  ],
  [
    'that is placed after its window has grown keeps its size',
    300,
    (grow, view) => {
      grow();
      view.setBounds({ x: 0, y: 0, width: 300, height: 200 });
    },
  ],
])('a view %s', (_what, width, change) => {
  let contentSize = { width: 1024, height: 768 };
  const window = { getContentSize: () => contentSize };
  const view = new ShellView({} as never, false, { onViewChanged() {}, destroyView() {} });
  view.setAutoResize({ width: true, height: true });
  view.setBounds({ x: 0, y: 0, ...contentSize });
  view.onRemovedFrom(window);
  change(() => {
    contentSize = { width: 1920, height: 1061 };
  }, view);
  view.onAddedTo(window);
  expect(view.getBounds().width).toBe(width);
});

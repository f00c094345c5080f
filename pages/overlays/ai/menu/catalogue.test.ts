import { expect, test } from 'vitest';
import {
  catalogueOf,
  choiceOf,
  currentItem,
  framePart,
  itemMark,
  type MenuItem,
  type MenuOptions,
  sectionMark,
} from './catalogue';

const SCENE = 4;
const FRAME = 1;
const video = (startTime: number, more: MenuItem = {}): MenuItem => ({ anchorType: 1, startTime, ...more });
const section = (endTime: number | undefined, ...subDir: MenuItem[]) => ({ type: 1, endTime, subDir });

const flat = [video(0), video(60), video(120)];
const sections = [
  section(100, video(0), { anchorType: 2, interactId: 7, startTime: 50 }),
  section(200, video(90), video(150)),
];
test.each<[string, MenuOptions, [number, number]]>([
  ['the passage that plays', { updateList: flat, currDuration: 90 }, [0, 1]],
  ['the last passage has no end in a list without sections', { updateList: flat, currDuration: 500 }, [0, 2]],
  ['the beginning', { updateList: flat, currDuration: 0 }, [0, 0]],
  ['an interaction is current by its id alone', { updateList: sections, currDuration: 55 }, [-1, -1]],
  [
    'the id of the running interaction, also as text',
    { updateList: sections, currentInteractId: '7' },
    [0, 1],
  ],
  ['the later of two sections that overlap', { updateList: sections, currDuration: 95 }, [1, 0]],
  ['nothing after the end of the last section', { updateList: sections, currDuration: 200 }, [-1, -1]],
  [
    'nothing in a section without an end',
    { updateList: [section(undefined, video(0))], currDuration: 1 },
    [-1, -1],
  ],
  ['nothing in no catalogue', { currDuration: 5 }, [-1, -1]],
  ['nothing in nonsense', { updateList: [null, 4] as never, currDuration: 5 }, [-1, -1]],
])('current: %s', (_, options, expected) => {
  expect(currentItem(catalogueOf(options), options)).toEqual(expected);
});

test('items between two scenes stand in one frame', () => {
  const items = [SCENE, FRAME, FRAME, FRAME, SCENE, FRAME].map(dotType => ({ dotType }));
  const parts = items.map((_, at) => framePart(items, at));
  expect(parts.filter((_, at) => items[at]!.dotType === FRAME)).toEqual([
    'top',
    'middle',
    'bottom',
    'frame-center',
  ]);
});

test.each([
  [[1, 1], 'finish'],
  [[1, 0], 'doing'],
  [[2, 2], 'undone'],
])('a section with the locks %j is "%s"', (locks, mark) => {
  expect(sectionMark({ subDir: locks.map(isUnLocked => ({ isUnLocked })) })).toBe(mark);
});

test('the prize stands at the end of the lesson, the rocket at the current item', () => {
  const [open, done, locked] = [2, 1, 0].map(isUnLocked => ({ isUnLocked }));
  const lesson = catalogueOf({ updateList: [section(9, open!, locked!), section(9, open!, done!)] });
  const marks = (current: [number, number]) =>
    [0, 1].map(one => [0, 1].map(item => itemMark(lesson, [one, item], current)));
  expect(marks([0, 0])).toEqual([
    ['rocket', ''],
    ['', 'completed'],
  ]);
  expect(marks([0, 1]), 'a locked item has no rocket').toEqual([
    ['', ''],
    ['', 'completed'],
  ]);
  expect(itemMark(catalogueOf({ updateList: [done!] }), [0, 0], [0, 0]), 'no prize without sections').toBe(
    'rocket',
  );
});

test.each<[MenuItem, MenuOptions, string]>([
  [{ isUnLocked: 0, anchorType: 2, interactId: 7 }, { currentInteractId: 7 }, 'locked'],
  [{ isUnLocked: 1, anchorType: 2, interactId: 7 }, { currentInteractId: '7' }, 'nothing'],
  [{ isUnLocked: 1, anchorType: 2 }, {}, 'jump'],
  [{ isUnLocked: 1, anchorType: 1, interactId: 7 }, { currentInteractId: 7 }, 'jump'],
  [{ isUnLocked: 2 }, {}, 'nothing'],
])('a click on %j during %j: %s', (item, options, choice) => {
  expect(choiceOf(item, options)).toBe(choice);
});

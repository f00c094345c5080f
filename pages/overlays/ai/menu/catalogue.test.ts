import { expect, test } from 'vitest';
import {
  catalogueOf,
  clickActionOf,
  findCurrentPlace,
  framePartOf,
  itemMarkOf,
  type MenuItem,
  type MenuOptions,
  sectionMarkOf,
} from './catalogue';

const SCENE = 4;
const FRAMED_ITEM = 1;
const createVideo = (startTime: number, fields: MenuItem = {}): MenuItem => ({
  anchorType: 1,
  startTime,
  ...fields,
});
const createSection = (endTime: number | undefined, ...subDir: MenuItem[]) => ({ type: 1, endTime, subDir });

const flatList = [createVideo(0), createVideo(60), createVideo(120)];
const sections = [
  createSection(100, createVideo(0), { anchorType: 2, interactId: 7, startTime: 50 }),
  createSection(200, createVideo(90), createVideo(150)),
];
test.each<[string, MenuOptions, [number, number]]>([
  ['the passage that is playing', { updateList: flatList, currDuration: 90 }, [0, 1]],
  ['the last passage, until the end of the lesson', { updateList: flatList, currDuration: 500 }, [0, 2]],
  ['the first passage at second 0', { updateList: flatList, currDuration: 0 }, [0, 0]],
  ['none during an interaction whose id is not given', { updateList: sections, currDuration: 55 }, [-1, -1]],
  [
    'the interaction whose id is given, even as text',
    { updateList: sections, currentInteractId: '7' },
    [0, 1],
  ],
  ['in the later of two sections that overlap', { updateList: sections, currDuration: 95 }, [1, 0]],
  ['none after the end of the last section', { updateList: sections, currDuration: 200 }, [-1, -1]],
  [
    'none in a section without an end',
    { updateList: [createSection(undefined, createVideo(0))], currDuration: 1 },
    [-1, -1],
  ],
  ['none without a catalogue', { currDuration: 5 }, [-1, -1]],
  ['none in an invalid catalogue', { updateList: [null, 4] as never, currDuration: 5 }, [-1, -1]],
])('the current item is %s', (_, options, expected) => {
  expect(findCurrentPlace(catalogueOf(options), options)).toEqual(expected);
});

test('items between two scenes stand in one frame', () => {
  const items = [SCENE, FRAMED_ITEM, FRAMED_ITEM, FRAMED_ITEM, SCENE, FRAMED_ITEM].map(dotType => ({
    dotType,
  }));
  const parts = items.map((_, index) => framePartOf(items, index));
  expect(parts.filter((_, index) => items[index]!.dotType === FRAMED_ITEM)).toEqual([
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
])('a section whose items have the isUnLocked values %j is marked "%s"', (unlockStates, mark) => {
  expect(sectionMarkOf({ subDir: unlockStates.map(isUnLocked => ({ isUnLocked })) })).toBe(mark);
});

test('the last item of the lesson shows the trophy, and the current item the rocket if it is unlocked', () => {
  const [open, done, locked] = [2, 1, 0].map(isUnLocked => ({ isUnLocked }));
  const lesson = catalogueOf({
    updateList: [createSection(9, open!, locked!), createSection(9, open!, done!)],
  });
  const marksAt = (currentPlace: [number, number]) =>
    [0, 1].map(sectionIndex =>
      [0, 1].map(itemIndex => itemMarkOf(lesson, [sectionIndex, itemIndex], currentPlace)),
    );
  expect(marksAt([0, 0])).toEqual([
    ['rocket', ''],
    ['', 'completed'],
  ]);
  expect(marksAt([0, 1]), 'a locked item has no rocket').toEqual([
    ['', ''],
    ['', 'completed'],
  ]);
  expect(itemMarkOf(catalogueOf({ updateList: [done!] }), [0, 0], [0, 0]), 'no trophy without sections').toBe(
    'rocket',
  );
});

test.each<[MenuItem, MenuOptions, string]>([
  [{ isUnLocked: 0, anchorType: 2, interactId: 7 }, { currentInteractId: 7 }, 'locked'],
  [{ isUnLocked: 1, anchorType: 2, interactId: 7 }, { currentInteractId: '7' }, 'nothing'],
  [{ isUnLocked: 1, anchorType: 2 }, {}, 'jump'],
  [{ isUnLocked: 1, anchorType: 1, interactId: 7 }, { currentInteractId: 7 }, 'jump'],
  [{ isUnLocked: 2 }, {}, 'nothing'],
])('a click on the item %j in a menu with %j results in "%s"', (item, options, choice) => {
  expect(clickActionOf(item, options)).toBe(choice);
});

/** The catalogue of the AI lesson, as its menu shows it. */
import {
  ANCHOR_TYPE,
  DOT_TYPE,
  INTERACT_LOCK,
  MENU_TYPE,
  type MenuItem,
} from '../../pages/overlays/ai/menu/catalogue';
import type { Recording } from '../room-facts';

type Entry = [name: string, dotType: number, startTime: number];

const { FRAME, COCOS, SCENE, BUILD, IDE } = DOT_TYPE;
const CHAPTERS: [name: string, endTime: number, entries: Entry[]][] = [
  [
    '第一关 认识周长',
    68,
    [
      ['小蚂蚁走一圈', FRAME, 0],
      ['量一量课桌', IDE, 15],
      ['花园的篱笆有多长', COCOS, 28],
    ],
  ],
  [
    '第二关 周长大挑战',
    Number.MAX_VALUE,
    [
      ['来到图形乐园', SCENE, 68],
      ['把图形送进篮子', BUILD, 84],
      ['今天学到了什么', FRAME, 136],
    ],
  ],
];

/** What the student has seen, up to `furthestSeconds`, is unlocked. */
export function createCatalogue({ questions }: Recording, furthestSeconds: number) {
  const toMenuItem = ([name, dotType, startTime]: Entry): MenuItem => ({
    name,
    dotType,
    startTime,
    isUnLocked: startTime <= furthestSeconds ? INTERACT_LOCK.UNLOCK : INTERACT_LOCK.LOCK,
    interactId: questions.find(({ at }) => at === startTime)?.interactId,
    anchorType: questions.some(({ at }) => at === startTime) ? ANCHOR_TYPE.TROPHY : ANCHOR_TYPE.VIDEO,
  });
  return CHAPTERS.map(([name, endTime, entries]) => ({
    type: MENU_TYPE.PARENT,
    name,
    endTime,
    subDir: entries.map(toMenuItem),
  }));
}

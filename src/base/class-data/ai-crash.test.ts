import { expect, test } from 'vitest';
import { HandleAiCrash, Stage } from './ai-crash';
import { commonData } from './common-data';

test.each([
  ['starting', Stage.beforInit, 1],
  ['started', Stage.init, 0],
  ['handling its first data', Stage.onDataOnce, 1],
  ['long at work', Stage.onDataTwice, 0],
  ['not there', Stage.uninit, 0],
])('a crash while the AI library was %s', (_, stage, flag) => {
  HandleAiCrash.removeAiCrash();
  commonData.setAiStatus(stage);
  HandleAiCrash.saveAiCrash();
  expect([commonData.getAiCrash(), commonData.getAiStatus()]).toEqual([flag, Stage.uninit]);
  // A second crash takes nothing back; leaving the class does.
  HandleAiCrash.saveAiCrash();
  expect(commonData.getAiCrash()).toBe(flag);
  HandleAiCrash.removeAiCrash();
  expect(commonData.getAiCrash()).toBe(0);
});

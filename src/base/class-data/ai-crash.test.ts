import { expect, test } from 'vitest';
import { HandleAiCrash, Stage } from './ai-crash';
import { commonData } from './common-data';

test.each([
  ['is starting is blamed on the library', Stage.beforInit, 1],
  ['has started is not blamed on the library', Stage.init, 0],
  ['handles its first data is blamed on the library', Stage.onDataOnce, 1],
  ['has been working for long is not blamed on the library', Stage.onDataTwice, 0],
  ['is not running is not blamed on the library', Stage.uninit, 0],
])('a crash while the AI library %s', (_, stage, flag) => {
  HandleAiCrash.removeAiCrash();
  commonData.setAiStatus(stage);
  HandleAiCrash.saveAiCrash();
  expect([commonData.getAiCrash(), commonData.getAiStatus()]).toEqual([flag, Stage.uninit]);
  // A second crash doesn't reset the flag; leaving the class does.
  HandleAiCrash.saveAiCrash();
  expect(commonData.getAiCrash()).toBe(flag);
  HandleAiCrash.removeAiCrash();
  expect(commonData.getAiCrash()).toBe(0);
});

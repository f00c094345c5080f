import { resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { beforeEach, expect, test } from 'vitest';
import { localData } from '../../base/store/local-data';
import { isWindows } from '../../base/tools/environment';
import { APP_DATA_PATH, APP_HOME_PATH, APP_USER_LOCAL_TEMP_PATH } from '../../config';
import { pathBelow } from '../local-files';
import { isLessonFile, isWritableLessonFile } from './lesson-files';

/** With its drive, and without a separator at its end. */
const TEMP = resolve(APP_USER_LOCAL_TEMP_PATH);
const ADDRESS = pathToFileURL(TEMP).href;
const PICTURES = '/own pictures';
const HOME = APP_HOME_PATH;
const up = '/..'.repeat(20);

beforeEach(() => {
  localData.set('screenShot', PICTURES);
  localData.set('documents', HOME);
});

test.each([
  [`${TEMP}/drawn.png`, true, true],
  [`${ADDRESS}/drawn.png`, true, true],
  [`${PICTURES}/drawn.png`, true, true],
  [`${HOME}/drawn.png`, true, true],
  [`${HOME}/.bashrc`, false, false],
  [`${HOME}/<.profile`, false, false],
  [`${APP_DATA_PATH}/autostart/x`, false, false],
  [`${TEMP}/lecture/7/index.html`, true, false],
  [`qelliveprotocol://${TEMP}/lecture/7/../8/index.html`, true, false],
  [`${TEMP}/lecture/AI/5_abc/model.json`, true, true],
  // These name the same folder once the code that saves pictures has left characters out, or where letter case is
  // ignored.
  [`${TEMP}/lect<ure/7/index.html`, true, false],
  [`${TEMP}/Lecture/7/index.html`, true, false],
  [TEMP, true, false],

  ['/etc/passwd', false, false],
  [`${TEMP}/..`, false, false],
  [`${PICTURES}${up}/etc/passwd`, false, false],
  // Read as an address it stays in the folder, read as a plain path it doesn't.
  [`${ADDRESS}/a?${up}/etc/passwd`, false, false],
  [`qelliveprotocol://${TEMP}/a%2fb%2fc%2fd%2fe%2ff%2fg%2fh${'/..'.repeat(7)}${up}/x`, false, false],
  // Only Windows takes "\" for a separator everywhere.
  [`${TEMP}\\a\\b/../../x`, isWindows, isWindows],
  // Only Windows knows folders by these names.
  [`${TEMP}/COURSE~1/app/index.html`, true, !isWindows],
  [`${TEMP}/lecture::$INDEX_ALLOCATION/7/index.html`, true, !isWindows],
  [`${HOME}/SSH~1/config`, !isWindows, !isWindows],
  [`${TEMP}/lecture/7/shape~1.png`, true, false],
  [`${PICTURES}/单元1~2/drawn.png`, true, true],
  [{ toString: () => TEMP }, false, false],
])('%s is a file of a lesson: %s, and courseware may change it: %s', (name, isOfLesson, isOwn) => {
  expect([isLessonFile(name), isWritableLessonFile(name)]).toEqual([isOfLesson, isOwn]);
});

test('a path of a megabyte is refused at once', () => {
  const name = `/${'a'.repeat(1_000_000)}/${'x/../'.repeat(5000)}`;
  const start = performance.now();
  expect(isLessonFile(TEMP + name)).toBe(false);
  expect(pathBelow(TEMP, name)).toBe(null);
  // Windows would never be done with making this folder.
  expect(isLessonFile(`${TEMP}/${'a'.repeat(256)}/b`)).toBe(false);
  expect(performance.now() - start).toBeLessThan(500);
});

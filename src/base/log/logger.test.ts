import { afterEach, expect, test, vi } from 'vitest';
import { runtimeConfig } from '../../config';
import { ModuleName } from './log-categories';
import * as loggers from './logger';

const { feLogCounter, logOpenAll } = runtimeConfig;
afterEach(() => {
  Object.assign(runtimeConfig, { feLogCounter, logOpenAll });
  vi.restoreAllMocks();
});

test('every log category except two has exactly one logger', () => {
  const categories = Object.values(loggers).flatMap(logger =>
    logger instanceof loggers.CategoryConsole ? [logger.module] : [],
  );
  const moduleNames = Object.values(ModuleName).filter(
    name => name !== 'SwitchTest' && name !== 'HttpRequest',
  );
  expect(moduleNames).toHaveLength(84);
  expect(categories.sort()).toEqual(moduleNames.sort());
});

test.each([
  ['ready', {}, 1],
  ['[DEBUG] ready', {}, 0],
  ['中文debug', {}, 0],
  ['trace: x', {}, 0],
  ['debugger and trace_id', {}, 1],
  ['debug\n', {}, 1],
  ['debug\u2028more', {}, 1],
  ['', {}, 1],
  ['debug', { logOpenAll: '1' }, 1],
  ['debug', { feLogCounter: 3.7 }, 3],
])("a page's log line %j with the settings %j is written %i times", (msg, settings, times) => {
  Object.assign(runtimeConfig, settings);
  const info = vi.spyOn(loggers.FeLog, 'info').mockImplementation(() => {});
  loggers.feLogger('【ROOM BW】', msg);
  expect(info.mock.calls).toEqual(Array(times).fill([`【ROOM BW】 ${msg}`]));
});

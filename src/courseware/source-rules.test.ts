import { expect, test } from 'vitest';
import { renderProtocol } from '../config';
import { restorePageAddress } from '../network';
import {
  findSourceFromCode,
  getLocalFEResource,
  isCocos,
  isCode,
  isHD,
  isSource,
  queryContainerNameByType,
  querySourceRangeNameByType,
  querySourceTypeByAlias,
} from './source-rules';

test.each([
  [110, 130],
  [129, 149],
  [400, 420],
  [519, 539],
  ['85', 2],
  [352, 2],
  [353, undefined],
  [106, 106],
  [132, undefined],
])('the resources of %s are of type %s', (code, source) => {
  expect(findSourceFromCode(code)).toBe(source);
});

test.each([
  [0, 'UNKNOWN_TYPE'],
  [16, 'common'],
  [21, 'QTE'],
  ['23', 'HD'],
  [132, 'SOURCE'],
  [151, 'common'],
  [160, 'HD2'],
  [410, 'VRELL_CODE'],
  ['', 'common'],
  ['none', 'common'],
])('the source type %j belongs to the range %s', (type, name) => {
  expect(querySourceRangeNameByType(type)).toBe(name);
});

test('queryContainerNameByType returns the container of a source type', () => {
  expect([85, 111, 352, 2].map(queryContainerNameByType)).toEqual([
    'courseContainer',
    'CODE_111',
    'CODE_352',
    '',
  ]);
});

test('types are found by name', () => {
  expect(
    ['UI_CONFIG', 'THUMBNAIL_PLAYBACK', 'CODE_115', 'HD', 'toString'].map(querySourceTypeByAlias),
  ).toEqual([9, 16, 115, undefined, undefined]);
});

test('a source type can be both Cocos and code, and may be given as text', () => {
  expect([isCocos(352), isCode(352), isCode(106), isHD('21'), isSource('2'), isSource('')]).toEqual([
    true,
    true,
    false,
    true,
    true,
    false,
  ]);
});

test('getLocalFEResource returns the address of the overlays of an AI class on every system', () => {
  expect(restorePageAddress(getLocalFEResource()[0]!.path)).toBe(renderProtocol.commonUI_AI);
});

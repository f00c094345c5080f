/** What kind of courseware a source type is. Types come as numbers and as decimal text. */
import { type SourceTypeRange, sourceNameNoMap, sourceTypeRangeMap } from '../../vocabulary';

export type SourceType = number | string | undefined;

/** The type as a number; NaN for a text that is no number, such as an empty one. */
export const numberOf = (type: SourceType): number =>
  typeof type === 'string' && type.trim() === '' ? Number.NaN : Number(type);

export const isInRange = (type: SourceType, [first, last]: readonly [number, number]): boolean =>
  numberOf(type) >= first && numberOf(type) <= last;

const isOneOf = (type: SourceType, ranges: readonly SourceTypeRange[]) =>
  ranges.some(name => isInRange(type, sourceTypeRangeMap[name]));

const { COCOS, COCOSAI, COCOSBEFORECLASS, H5SOURCE } = sourceNameNoMap;

/** Bundles that the game engine loads. */
export const isHD = (type: SourceType): boolean => isOneOf(type, ['HD', 'HD2']);
/** Programs with a container of their own. */
export const isCode = (type: SourceType): boolean =>
  isOneOf(type, ['CODE', 'VRELL_CODE', 'COLLAGE_CODE', 'SP2']);
/** Resources that a program shows. */
export const isSource = (type: SourceType): boolean =>
  numberOf(type) === H5SOURCE || isOneOf(type, ['SOURCE', 'VRELL_SOURCE', 'COLLAGE_SOURCE']);
/** The game engine itself. */
export const isCocos = (type: SourceType): boolean =>
  [COCOS, COCOSAI, COCOSBEFORECLASS].some(engine => engine === numberOf(type));

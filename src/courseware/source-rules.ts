/** Which source types belong together, which containers show them, and what they are called. */
import { join, sep } from 'node:path';
import { isCocos, isCode, isInRange, numberOf, type SourceType } from '../base/class-data/source-types';
import { renderProtocol, STATIC_COMMON_RESOURCE_PATH } from '../config';
import {
  ContainerName,
  PCIgnoreSourceType,
  permanentContainerSourceType,
  type SourceTypeName,
  sourceNameNoMap,
  sourceTypeConfig,
  sourceTypeRangeMap,
  WhenErrorIgnoreSource,
} from '../vocabulary';

export { isCocos, isCode, isHD, isSource } from '../base/class-data/source-types';

export const isCocosH5SOURCE = (type: SourceType) => numberOf(type) === sourceNameNoMap.H5SOURCE;
/** Its container stays for the whole class. */
export const isPermanent = (type: SourceType) => permanentContainerSourceType.includes(numberOf(type));
/** Whether a lesson works without packages of this type. Then their failures are not reported. */
export const checkSourceTypeErrorCanIgnore = (type: SourceType) =>
  WhenErrorIgnoreSource.includes(numberOf(type));

type Types = readonly SourceType[];

export const findNowContainers = (types: Types) => types.filter(type => isCode(type) || isCocos(type));
export const findNowCocosContainers = (types: Types) => types.filter(isCocos);
export const findNowContainersWithoutCocos = (types: Types) =>
  types.filter(type => isCode(type) && !isCocos(type));
/** Leaves out the types that this client never downloads. */
export const sourceType = (types: Types) =>
  types.filter(type => !PCIgnoreSourceType.includes(numberOf(type)));

/** The type's own name, or that of its range. */
export function querySourceRangeNameByType(type: SourceType): string {
  const range = Object.entries(sourceTypeRangeMap).find(([, bounds]) => isInRange(type, bounds));
  return sourceTypeConfig[numberOf(type)] ?? range?.[0] ?? 'common';
}

/** "UI_CONFIG" is 9, "CODE_115" is 115. */
export function querySourceTypeByAlias(alias: string): number | undefined {
  if (Object.hasOwn(sourceNameNoMap, alias)) return sourceNameNoMap[alias as SourceTypeName];
  const [, digits] = /^(?:CODE|SOURCE)_(\d+)/.exec(alias) ?? [];
  return digits === undefined ? undefined : Number(digits);
}

const CODE_SOURCE_PAIRS = [
  ['CODE', 'SOURCE'],
  ['VRELL_CODE', 'VRELL_SOURCE'],
  ['COLLAGE_CODE', 'COLLAGE_SOURCE'],
] as const;

/** The type of the resources that a program shows. */
export function findSourceFromCode(type: SourceType): number | undefined {
  const typeNumber = numberOf(type);
  for (const [code, source] of CODE_SOURCE_PAIRS) {
    const [first] = sourceTypeRangeMap[code];
    if (isInRange(typeNumber, sourceTypeRangeMap[code]))
      return sourceTypeRangeMap[source][0] + typeNumber - first;
  }
  if (isCocos(typeNumber)) return sourceNameNoMap.H5SOURCE;
  // This program contains its resources.
  return typeNumber === sourceNameNoMap.CONTAINER_SHULT_GRID ? typeNumber : undefined;
}

const CONTAINER_NAMES: Readonly<Record<number, string>> = {
  [sourceNameNoMap.COCOS]: ContainerName.courseContainer,
  [sourceNameNoMap.COCOSAI]: ContainerName.courseContainer,
  [sourceNameNoMap.CONTAINER_SHULT_GRID]: ContainerName.shultContainer,
  [sourceNameNoMap.CONTAINER_VRELL_PYTHON]: ContainerName.vrellContainer,
  [sourceNameNoMap.CONTAINER_GGB]: ContainerName.ggbContainer,
  [sourceNameNoMap.CONTAINER_NOBOOK]: ContainerName.nobookContainer,
  [sourceNameNoMap.CONTAINER_COLLAGE]: ContainerName.collage,
};

export function queryContainerNameByType(type: SourceType): string {
  const typeNumber = numberOf(type);
  return CONTAINER_NAMES[typeNumber] ?? (isCode(typeNumber) ? `CODE_${typeNumber}` : '');
}

export interface LocalFEResource {
  sourceType: number;
  sourceTypeName: string;
  /** The same as `resourcePath`. */
  path: string;
  resourcePath: string;
  localPath?: string;
}

/** Front ends that ship with the client. Pages find them in a lesson's list, like downloaded packages. */
export function getLocalFEResource(): LocalFEResource[] {
  const frontEnd = (sourceType: number, sourceTypeName: string, path = '', folder = ''): LocalFEResource => ({
    sourceType,
    sourceTypeName,
    path,
    resourcePath: path,
    ...(folder && { localPath: join(STATIC_COMMON_RESOURCE_PATH, folder) }),
  });
  return [
    frontEnd(9993, 'H5_COMMON_UI_AI_V1', withPathSeparators(renderProtocol.commonUI_AI), 'common_ui_ai_v1'),
    frontEnd(9994, 'COMMON_UI_MIX_ROOM', renderProtocol.commonUI_ENHANCED, 'COMMON_UI_MIX_ROOM'),
    frontEnd(9991, 'H5_INTERACTION'),
    frontEnd(9992, 'CLIENT_STATICS'),
  ];
}

/**
 * Writes an address with the separators that paths have on this system, because pages expect one of them in this form.
 * Node's `normalize` would put ".\" before it on Windows, which makes the address useless.
 */
const withPathSeparators = (address: string): string => address.replace(/\/+/g, () => sep);

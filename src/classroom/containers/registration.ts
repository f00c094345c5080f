/** How a package of the lesson is registered as a container, and what its page is told at every start. */
import { sep } from 'node:path';
import type { ContainerConfig, HostWindowAdaptor } from '../../containers';
import { isCocos } from '../../courseware/source-rules';
import type { ContainerPackage, LectureRoomConfig } from '../../vocabulary';

/** The z-index of the first container; the next ones count on. It is only reported: no view covers another by it. */
const FIRST_Z_INDEX = 3990;

export interface ClassFacts {
  uid: string | number;
  appId: unknown;
  appVersionCode: unknown;
  appHost: string;
  /** Where the room page has its place for courseware. */
  place: { x: number; y: number };
  /** Start parameters that all packages have in common. */
  common: Record<string, unknown>;
}

/** Makes a file address. In an address "#" and "?" would end the path, and "%" would begin an escaped character. */
const toFileAddress = (path: string | undefined) =>
  !path || path.startsWith('file:///')
    ? (path ?? '')
    : `file://${path.replace(/[%#?]/g, encodeURIComponent)}`;

export function createContainerConfigs(
  packages: ContainerPackage[],
  lecture: LectureRoomConfig,
  facts: ClassFacts,
  hostWindow: HostWindowAdaptor,
): ContainerConfig[] {
  const cache = Math.floor(Date.now() / 1000) * 1000;
  return packages.map((entry, index) => ({
    rootPath: entry.path,
    zIndex: FIRST_Z_INDEX + index,
    location: { x: Math.round(facts.place.x), y: Math.round(facts.place.y), width: 1, height: 1 },
    urlSearch: { query: { isContainer: 1, cache } },
    parentBVName: 'room',
    hostWindow,
    ...entry,
    resourceSplit: Number(entry.resourceSplitConfig ?? 0),
    isAIClass: lecture.isAI ? 1 : 0,
    containerStartParams: { ...facts.common, ...startParamsOf(entry, lecture, facts) },
  }));
}

function startParamsOf(
  entry: ContainerPackage,
  lecture: LectureRoomConfig,
  { uid, appId, appVersionCode, appHost }: ClassFacts,
): Record<string, unknown> {
  const { path, sourceType, resourcePath } = entry;
  return {
    uid,
    cuid: uid,
    appId,
    druvvc: appVersionCode,
    tuvovc: appVersionCode,
    vc: appVersionCode,
    host: appHost,
    isLbp: lecture.isLBP,
    isPlayback: lecture.isPlayBack,
    isAIClass: lecture.isAI ? 1 : 0,
    sourceType,
    resourceUrl: isCocos(sourceType) ? toFileAddress(resourcePath) : resourcePath,
    resourcePath,
    interactSourcePath: resourcePath,
    internalProgramPath: path + sep,
    resourceSplit: Number(entry.resourceSplitConfig ?? 0),
    isHalfTrue: true,
    isForeignCourse: false,
    isRecovery: false,
    ...(isCocos(sourceType) && gameEngineParamsOf(entry)),
  };
}

/** The engine's asset bundles lie in its own folder as copies, or all in one folder of the lesson. */
const gameEngineParamsOf = ({ hdSourceCopy, hdSourcePath }: ContainerPackage) => ({
  noCopyFile: hdSourceCopy ? 0 : 1,
  bundleUrl: hdSourceCopy ? '' : toFileAddress(hdSourcePath),
});

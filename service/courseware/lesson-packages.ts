/** The courseware of a lesson as packages: what the service lists, and what the client downloads. */
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { createZip } from '../../scripts/zip';
import { courseWareData, type Preloading } from '../../src/classroom/courseware/courseware-record';
import { type ListedPackage, sourceNameNoMap } from '../../src/vocabulary';
import { addPackageFile } from '../peers/package-files';
import { aiSignals } from '../room-facts';
import { findLessonOfRoom } from '../week';
import { aiSourceTypes, coursewareNames, sourceTypes } from './catalogue';
import { packQuestions } from './packed-questions';

const BUILD_FOLDER = fileURLToPath(new URL('../../build/service/courseware/', import.meta.url));

type Files = Record<string, string | Buffer>;

/** The packages of a live class: all courseware that its signals may open. */
export async function publishLiveCourseware(origin: string, liveRoomId: string): Promise<Preloading> {
  const theme = findLessonOfRoom(liveRoomId)?.theme ? (await import('./ocean-theme')).oceanTheme : {};
  const sourceList = await Promise.all([
    ...coursewareNames.map(name => publishPackage(origin, name, sourceTypes[name], readBuiltFiles(name))),
    ...Object.entries(theme).map(([type, files]) =>
      publishPackage(origin, `theme-${type}`, Number(type), files),
    ),
  ]);
  return { courseWare: [{ liveRoomIdList: [liveRoomId], sourceList }], coursewareCdnUrlListSwitch: 0 };
}

/**
 * The packages of an AI class. They include the teacher's recorded signals, because no teacher is there to send them.
 * Each question is a package of its own: half of them are fetched before the class, the others during it.
 */
export async function publishAiCourseware(origin: string) {
  const { signals, questions } = packQuestions(aiSignals);
  const { LBP_SIGNAL, THUMBNAIL } = sourceNameNoMap;
  const lines = signals.map(({ at, signal }) => ({ time_produce: at * 1000, signal_data: signal }));
  const recording = [{ version: 4 }, ...lines].map(line => JSON.stringify(line)).join('\n');
  return {
    softwarePackageList: await Promise.all([
      ...coursewareNames.map(name => publishPackage(origin, name, aiSourceTypes[name], readBuiltFiles(name))),
      publishPackage(origin, 'signals', LBP_SIGNAL, { 'merge_signal.txt': recording }),
      publishPackage(origin, 'thumbnails', THUMBNAIL, { 'map.txt': '{}' }),
    ]),
    resourcePackageList: await Promise.all(
      questions.map(async ({ tid, sourceType, question }) => ({
        ...(await publishPackage(origin, `question-${tid}`, sourceType, {
          'question.json': JSON.stringify(question),
        })),
        tid,
      })),
    ),
    downloadVolume: 50,
    lastSendTid: questions[0]?.tid,
  };
}

/** What the room's page hands to the client when it asks for its courseware. */
export async function publishPageCourseware(
  kind: string,
  origin: string,
  liveRoomId: string,
): Promise<object> {
  if (kind === 'ai') return { ...(await publishAiCourseware(origin)), curResourceId: liveRoomId };
  return new courseWareData().coursewareDataFormat(
    liveRoomId,
    await publishLiveCourseware(origin, liveRoomId),
  );
}

export async function publishPackage(
  origin: string,
  name: string,
  sourceType: number,
  files: Files | Promise<Files>,
): Promise<ListedPackage> {
  const { path, digest, size } = addPackageFile(`${name}.zip`, await createZip(await files));
  return { sourceType, url: origin + path, digest, resourceSize: Math.ceil(size / 1024) };
}

/** A folder of courseware as it was built. */
export async function readBuiltFiles(name: string): Promise<Files> {
  const folder = join(BUILD_FOLDER, name);
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const paths = entries.filter(entry => entry.isFile()).map(entry => join(entry.parentPath, entry.name));
  const contents = await Promise.all(paths.map(path => readFile(path)));
  const toPackagePath = (path: string) => path.slice(folder.length + 1).replaceAll('\\', '/');
  return Object.fromEntries(paths.map((path, index) => [toPackagePath(path), contents[index]!]));
}

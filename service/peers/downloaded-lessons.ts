/** Recordings of past lessons, which students download to see them without a network. */
import { readdirSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { createZip } from '../../scripts/zip';
import { sourceNameNoMap } from '../../src/vocabulary';
import { filmLayout } from '../offline/film-layout';
import type { Peer, ServiceRequest } from '../server';
import { listWeekLessons } from '../week';
import { findSignedInStudent } from './home';
import { addPackageFile, answerPackageFile } from './package-files';

const FILM_FOLDER = fileURLToPath(new URL('../offline/film/', import.meta.url));
const PLAYLIST = readFileSync(`${FILM_FOLDER}index.m3u8`, 'utf8');
/** The film's segments. Here they end in ".mpegts" instead of ".ts", which would be taken for TypeScript. */
const SEGMENT_FILES = readdirSync(FILM_FOLDER).filter(name => name.endsWith('.mpegts'));
const NOTES = '1. 先读题，再动笔。\n2. 写完检查一遍。\n3. 不懂的地方，记下来问老师。\n';
const SMALL_GROUP_TYPE = 2;
const { UI_CONFIG, THEME_ROOM } = sourceNameNoMap;

/** All lessons have the same film: the courseware fills its left side, the teacher its upper right corner. */
const FILM_PARTS = {
  scissorInfo: JSON.stringify({ lecture_rect: '0,0,960,720', teacher_rect: '960,0,320,240' }),
  courseware: {
    interactConf: JSON.stringify({
      courseware_ratio: { name: '', valid: 1, value: JSON.stringify({ cwRatio: '4:3' }) },
    }),
    styleConf: JSON.stringify({ speed_switch: { show_switch: 1 } }),
  },
};

let filmSize = 0;
const configPackages: Record<number, { path: string; digest: string }> = {};

/** Hands segments and packages to the peer `package-files`, so that the faults of the content network hold for them. */
async function publishFiles(): Promise<void> {
  filmSize = 0;
  for (const name of SEGMENT_FILES) {
    filmSize += addPackageFile(name.replace('.mpegts', '.ts'), readFileSync(FILM_FOLDER + name)).size;
  }
  const layoutPackage = await createZip({ 'pc.json': JSON.stringify(filmLayout) });
  configPackages[UI_CONFIG] = addPackageFile('film-layout.zip', layoutPackage);
  const themeText = JSON.stringify({
    common: { globalBgColor: '#1f6168' },
    dialog: {
      positiveBtnColor: '#1f6168',
      positiveBtnPressedColor: '#17494f',
      positiveBtnTextColor: '#ffffff',
      nativeBtnTextColor: '#1f6168',
    },
  });
  configPackages[THEME_ROOM] = addPackageFile(
    'film-theme.zip',
    await createZip({ 'config.json': themeText }),
  );
}

const configPackageOf = (sourceType: number, origin: string) => ({
  sourceType,
  digest: configPackages[sourceType]!.digest,
  url: origin + configPackages[sourceType]!.path,
  cdnUrlList: [{ url: origin + configPackages[sourceType]!.path }],
});

const WEEK_MS = 7 * 24 * 60 * 60 * 1000;
const toSeconds = (milliseconds: number) => Math.round(milliseconds / 1000);

/** The student's past lessons, each with everything that the client needs to download it. */
function lessonsOf(uid: string, { origin }: ServiceRequest) {
  const now = Date.now();
  return listWeekLessons(new Date(now), origin)
    .filter(({ end }) => end < now)
    .map(({ lessonId, courseId, title, subject, teacher, start, end }) => ({
      id: lessonId,
      type: SMALL_GROUP_TYPE,
      url: `${origin}/films/${lessonId}.m3u8`,
      rust: 0,
      notes: { url: `${origin}/films/${lessonId}-notes.txt`, name: `${title} 课堂笔记.txt` },
      extInfo: {
        uid,
        lessonId: Number(lessonId),
        courseId: Number(courseId),
        courseName: `${subject}秋季班`,
        courseSize: 12,
        courseStartTime: toSeconds(start - 8 * WEEK_MS),
        courseStopTime: toSeconds(start + 3 * WEEK_MS),
        lessonName: title,
        lessonTitle: title,
        subject,
        mainTeacherName: teacher,
        startTime: toSeconds(start),
        videoTimeLength: toSeconds(end - start),
        integrateRoomCheck: 1,
        fileSize: filmSize,
        VideoSize: Math.max(1, Math.round(filmSize / 1024 / 1024)),
        uiConfigData: configPackageOf(UI_CONFIG, origin),
        themeConfigData: configPackageOf(THEME_ROOM, origin),
        // A lesson without this record doesn't play. An empty one is enough.
        mixRoomPlayBackData: {
          ...FILM_PARTS,
          appId: 'student',
          lessonId: Number(lessonId),
          courseId: Number(courseId),
          liveRoomId: Number(`7${lessonId}`),
          lessonName: title,
        },
      },
    }));
}
export type RecordedLesson = ReturnType<typeof lessonsOf>[number];

export const peer: Peer = {
  name: 'downloaded-lessons',
  async start() {
    await publishFiles();
    return () => {};
  },
  routes: [
    {
      method: 'GET',
      path: '/student/api/downloaded-lessons',
      answer(request) {
        const student = findSignedInStudent(request);
        if (!student) return { body: { errNo: 3, errMsg: '请先登录' } };
        return { body: { errNo: 0, data: lessonsOf(student.uid, request) } };
      },
    },
    {
      method: 'GET',
      path: /^\/films\/\d+-notes\.txt$/,
      answer: () => ({ headers: { 'content-type': 'text/plain; charset=utf-8' }, body: NOTES }),
    },
    {
      // The playlist names its segments by absolute URLs, as those of content networks do.
      method: 'GET',
      path: /^\/films\/(\d+\.m3u8)$/,
      answer(request, match) {
        const text = PLAYLIST.replace(/^seg-.*$/gm, name => `${request.origin}/package-files/${name}`);
        return answerPackageFile(match![1]!, Buffer.from(text), request);
      },
    },
  ],
};

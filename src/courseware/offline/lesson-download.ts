/** Fetches one downloaded lesson: its playlist, its film in segments, and what it needs beside them. */
import { randomInt } from 'node:crypto';
import { mkdir, open, readdir, readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { isPlainName } from '../../base/files/plain-names';
import { OfflineLog } from '../../base/log/logger';
import { writeWhole } from '../../base/store/whole-files';
import { messageOf } from '../../base/tools/failures';
import { type Throttled, throttle } from '../../base/tools/throttle';
import { BatchDownload, type BatchEntry } from '../../downloads/batch-download';
import { Downloader } from '../../downloads/downloader';
import { rm } from '../../shell/tools/held-files';
import { ILectureDownloadCodeNo, type LessonInfo, type OfflineLectureRequest } from '../../vocabulary';
import { folderSize, makeVideoPathByData } from './lesson-store';
import { DISK_MIN_SIZE } from './offline-paths';
import { decodeM3u8, encodeM3u8, getM3U8FileNameFromURL, replaceTSList, segmentFiles } from './playlists';
import { justDownloadUIConfig, justDownloadUITheme } from './side-packages';

export interface LessonProgress {
  type: 'progress';
  /** The playlist. */
  path: string;
  /** Bytes. */
  total: number;
  current: number;
  /** Bytes a millisecond. */
  speed: number;
}
/** A lesson that is whole. */
export interface LessonFile {
  code: ILectureDownloadCodeNo;
  path: string;
  total: number;
  current: number;
}
export interface LessonFailure {
  code: ILectureDownloadCodeNo;
  errmsg: string;
}
export type LessonResult =
  { is: 'whole'; file: LessonFile } | { is: 'failed'; failure: LessonFailure } | { is: 'stopped' };
export interface LessonListener {
  progress(progress: LessonProgress): void;
  /** A package beside the film has arrived, or can't be had; or the films of all rooms have. */
  info(info: Pick<LessonInfo, 'uiConfig' | 'themeConfig' | 'files'>): void;
}

const { SUCCESS, ProgramError, Failed, DISKError } = ILectureDownloadCodeNo;
const PLAYLIST_SILENCE = 10_000;
const STOP_TIME = 2000;
const PROGRESS_INTERVAL = 1000;
const HIGHEST_FIRST_SPEED = 1500;
/** Segments on their way at once. */
export const threadsOf = ({ rust }: Pick<OfflineLectureRequest, 'rust'>) => (rust ? 10 : 2);

export const noRoomFor = ({ extInfo }: OfflineLectureRequest): LessonFailure => ({
  code: DISKError,
  errmsg: `磁盘空间小于${DISK_MIN_SIZE}MB, 本次下载需要${extInfo.VideoSize}`,
});
const tellsOfFullDisk = (error: unknown) => /ENOSPC|EDQUOT/.test(messageOf(error));

class LessonError extends Error {
  constructor(
    readonly code: ILectureDownloadCodeNo,
    message: string,
  ) {
    super(message);
  }
}
const unreadable = () => new LessonError(ProgramError, '解密m3u8文件出错!');
const unwritable = () => new LessonError(ProgramError, '下载完成，写入文件出错!');

/** A recording: where it comes from, and where it goes. */
interface Film {
  url: string;
  folder: string;
  playlist: string;
}

export class LectureDownloader {
  /** Where its playlist will be. */
  readonly path: string;
  private readonly folder: string;
  private readonly film: Film;
  /** Of a lesson that was held in several rooms, each with a recording of its own. */
  private readonly rooms: NonNullable<LessonInfo['files']>;
  private readonly progress: Throttled<LessonProgress>;
  private transfer: { stop(): void } | undefined;
  /** Settles when nothing writes to the lesson's folder any more. */
  private writing: Promise<unknown> = Promise.resolve();
  /** It was told to stop, or has ended: nothing more is fetched or told. */
  private isOver = false;
  /** Answers whoever has started it. */
  private end: (result: LessonResult) => void = () => {};
  /** Bytes that are there: of earlier runs, then of this one as well. */
  private found = 0;
  private bytes = 0;
  private firstSegmentAt = 0;

  constructor(
    private readonly request: OfflineLectureRequest,
    private readonly listener: LessonListener,
  ) {
    const { extInfo, id, url } = request;
    this.folder = makeVideoPathByData(extInfo?.uid, id);
    this.film = { url, folder: this.folder, playlist: nameOf(url) };
    this.path = join(this.folder, this.film.playlist);
    this.rooms = (extInfo?.files ?? []).filter(room => room.url);
    this.progress = throttle(PROGRESS_INTERVAL, progress => this.isOver || listener.progress(progress));
  }

  /** Answers how it has ended. Files that are whole stay for the next start. */
  start(): Promise<LessonResult> {
    return new Promise(resolve => {
      this.end = resolve;
      void this.bring();
    });
  }

  private async bring(): Promise<void> {
    try {
      const sides = this.bringSides();
      const film = this.bringFilms();
      this.writing = film.catch(() => {});
      const path = await film;
      await sides;
      const size = Math.max(await folderSize(this.folder), this.request.extInfo.fileSize ?? 0);
      this.finish({ is: 'whole', file: { code: SUCCESS, path, total: size, current: size } });
    } catch (error) {
      OfflineLog.error('download error ', this.request.id, messageOf(error));
      this.finish({ is: 'failed', failure: this.failureOf(error) });
    }
  }

  /** Told a moment later. Settles as soon as the lesson's folder can be deleted. */
  async stop(): Promise<void> {
    this.giveUp();
    await this.writing;
  }

  private giveUp(): void {
    if (this.isOver) return;
    this.isOver = true;
    this.progress.cancel();
    this.transfer?.stop();
    setTimeout(() => this.end({ is: 'stopped' }), STOP_TIME);
  }

  private failureOf(error: unknown): LessonFailure {
    if (tellsOfFullDisk(error)) return noRoomFor(this.request);
    return { code: error instanceof LessonError ? error.code : Failed, errmsg: messageOf(error) };
  }

  private finish(result: LessonResult): void {
    if (this.isOver) return;
    this.isOver = true;
    this.progress.cancel();
    this.end(result);
  }

  private tell(info: Parameters<LessonListener['info']>[0]): void {
    if (!this.isOver) this.listener.info(info);
  }

  private async makeFolder({ folder, playlist }: Film): Promise<string> {
    try {
      if (!folder || !playlist) throw new Error('the lesson names no place of its own');
      await mkdir(folder, { recursive: true });
      // What a killed run has left half-written.
      const partials = (await readdir(folder)).filter(name => name.endsWith('.part'));
      for (const name of partials) await rm(join(folder, name), { force: true });
      return join(folder, playlist);
    } catch (error) {
      OfflineLog.error('创建目录失败', folder);
      throw new LessonError(ProgramError, `创建目录失败，${messageOf(error)}`);
    }
  }

  /** Never fails: a lesson can be seen without them. */
  private async bringSides(): Promise<void> {
    const { uiConfigData, themeConfigData } = this.request.extInfo;
    const isGiven = (side?: object) => side && Object.keys(side).length > 0;
    await Promise.all([
      isGiven(uiConfigData) &&
        justDownloadUIConfig(uiConfigData!).then(found => this.tell({ uiConfig: found ?? {} })),
      isGiven(themeConfigData) &&
        justDownloadUITheme(themeConfigData!).then(themeConfig => this.tell({ themeConfig })),
    ]);
  }

  /** Beside the stored one, which stays playable until the lesson is whole again. Empty when it was stopped. */
  private async bringPlaylist({ url, folder, playlist }: Film): Promise<string> {
    if (this.isOver) return '';
    const fileName = `${playlist}.new`;
    const settings = { fileName, override: true, timeout: PLAYLIST_SILENCE };
    const transfer = new Downloader(url, folder, settings);
    this.transfer = transfer;
    const file = await transfer.start();
    if (!file) return '';
    const content = await readFile(file.filePath, 'utf8');
    await rm(file.filePath, { force: true });
    this.bytes += file.totalSize;
    const text = decodeM3u8({ content, filename: playlist });
    if (text) return text;
    OfflineLog.error('decodeM3u8 content length 0');
    throw unreadable();
  }

  /** Each room is told where its film is; the answer is where the lesson's own is, which comes last. */
  private async bringFilms(): Promise<string> {
    const { film, rooms } = this;
    for (const room of rooms) {
      const url = String(room.url);
      const name = String(room.liveRoomId);
      if (url === film.url) room.path = join(film.folder, film.playlist);
      else if (isPlainName(name)) {
        room.path = await this.bringFilm({ url, folder: join(film.folder, name), playlist: nameOf(url) });
      }
    }
    const path = await this.bringFilm(film);
    if (rooms.length > 0) this.tell({ files: this.request.extInfo.files });
    return path;
  }

  /** Answers where its playlist is. */
  private async bringFilm(film: Film): Promise<string> {
    const path = await this.makeFolder(film);
    const playlist = await this.bringPlaylist(film);
    if (this.isOver) return path;
    const files = filesOf(playlist);
    await this.bringSegments(film, files);
    await this.storePlaylist(path, playlist, files);
    return path;
  }

  private async bringSegments({ folder }: Film, files: Map<string, string>): Promise<void> {
    const entries = [...files].map(([line, fileName]) => ({
      url: line.trim(),
      fileName,
      targetPath: folder,
    }));
    const missing: BatchEntry[] = [];
    let found = 0;
    for (const entry of entries) {
      const size = await this.sizeOfFilm(entry);
      if (size > 0) found += size;
      else missing.push(entry);
    }
    this.found += found;
    this.bytes += found;
    OfflineLog.info('download ts file ', entries.length, `${missing.length} files need download`, found);
    if (missing.length > 0 && !this.isOver) await this.fetchAll(missing);
    for (const entry of missing) {
      if (this.isOver) return;
      if ((await this.sizeOfFilm(entry)) === 0) throw new LessonError(Failed, `${entry.fileName} is no film`);
    }
  }

  /** Bytes of a segment that is there. Hotels answer their sign-in page in its place, services an error: that is text. */
  private async sizeOfFilm({ fileName, targetPath }: BatchEntry): Promise<number> {
    const file = await open(join(targetPath, fileName)).catch(() => undefined);
    if (!file) return 0;
    try {
      const { buffer, bytesRead } = await file.read(Buffer.alloc(64), 0, 64, 0);
      return isText(buffer.subarray(0, bytesRead)) ? 0 : (await file.stat()).size;
    } finally {
      await file.close();
    }
  }

  private async fetchAll(missing: BatchEntry[]): Promise<void> {
    let failure: Error | undefined;
    const batch = new BatchDownload(
      missing,
      { parallel: threadsOf(this.request), whenErrorStop: true },
      {
        onEndSingle: ({ downloadedSize }) => this.count(downloadedSize),
        onError: error => {
          failure ??= new LessonError(error.kind === 'disk' ? ProgramError : Failed, messageOf(error));
        },
      },
    );
    this.transfer = batch;
    await batch.start();
    if (failure) throw failure;
  }

  /** Progress goes by whole segments. */
  private count(downloaded: number): void {
    const now = Date.now();
    const isFirst = this.firstSegmentAt === 0;
    if (isFirst) this.firstSegmentAt = now;
    this.bytes += downloaded;
    const fetched = this.bytes - this.found;
    this.progress({
      type: 'progress',
      path: this.path,
      total:
        this.request.extInfo.fileSize ??
        this.rooms.reduce((sum, room) => sum + (Number(room.fileSize) || 0), 0),
      current: this.bytes,
      // There is nothing to measure yet, and a download that begins at 0 looks stuck.
      speed: isFirst
        ? randomInt(HIGHEST_FIRST_SPEED + 1)
        : Math.round(fetched / Math.max(now - this.firstSegmentAt, 1)),
    });
  }

  private async storePlaylist(path: string, text: string, files: Map<string, string>): Promise<void> {
    if (this.isOver) return;
    const local = replaceTSList(text, line => files.get(line) ?? line);
    const content = encodeM3u8({ content: local, filename: basename(path) });
    if (!content) throw unwritable();
    try {
      await writeWhole(path, content);
      OfflineLog.info('fs write done');
    } catch (error) {
      OfflineLog.error('fs write failed ', path, messageOf(error));
      throw unwritable();
    }
  }
}

/** By their lines. Without any, the lesson would count as whole, and show nothing. */
function filesOf(playlist: string): Map<string, string> {
  const files = segmentFiles(playlist);
  if (!files?.size || ![...files.keys()].every(line => URL.canParse(line.trim()))) throw unreadable();
  return files;
}

/** A film's bytes, encrypted or not, don't spell letters. */
function isText(beginning: Uint8Array): boolean {
  try {
    const text = new TextDecoder('utf-8', { fatal: true }).decode(beginning, { stream: true });
    // biome-ignore lint/suspicious/noControlCharactersInRegex: these tell text from anything else.
    return !/[\0-\x08\x0e-\x1f]/.test(text);
  } catch {
    return false;
  }
}

function nameOf(url: string): string {
  try {
    return getM3U8FileNameFromURL(url);
  } catch {
    return '';
  }
}

/** Fetches one downloaded lesson: its playlist, its film in segments, and what it needs beside them. */
import { randomInt } from 'node:crypto';
import { mkdir, open, readdir, readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { isPlainName } from '../../base/files/plain-names';
import { OfflineLog } from '../../base/log/logger';
import { writeWhole } from '../../base/store/whole-files';
import { messageOf } from '../../base/tools/failures';
import { type Throttled, throttle } from '../../base/tools/throttle';
import { BatchDownload, type BatchEntry, RECOVERY_LIMIT_MS } from '../../downloads/batch-download';
import { Downloader } from '../../downloads/downloader';
import { rm } from '../../shell/tools/held-files';
import { ILectureDownloadCodeNo, type LessonInfo, type OfflineLectureRequest } from '../../vocabulary';
import { makeVideoPathByData, measureFolder } from './lesson-store';
import { DISK_MIN_SIZE } from './offline-paths';
import {
  chooseSegmentFileNames,
  decodeM3u8,
  encodeM3u8,
  getM3U8FileNameFromURL,
  replaceTSList,
} from './playlists';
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
  | { outcome: 'whole'; file: LessonFile }
  | { outcome: 'failed'; failure: LessonFailure }
  | { outcome: 'stopped' };
export interface LessonListener {
  onProgress(progress: LessonProgress): void;
  /** Called when a package beside the film has arrived or failed, and when the films of all rooms have arrived. */
  onInfo(info: Pick<LessonInfo, 'uiConfig' | 'themeConfig' | 'files'>): void;
}

const { SUCCESS, ProgramError, Failed, DISKError } = ILectureDownloadCodeNo;
const PLAYLIST_SILENCE_MS = 10_000;
const STOP_TIME_MS = 2000;
const PROGRESS_INTERVAL_MS = 1000;
const HIGHEST_FIRST_SPEED = 1500;
/** The speed is measured anew after so long without a segment, as when a class was open. */
const LONG_PAUSE_MS = 300_000;
/** Number of segments that are downloaded at the same time. */
export const threadCountOf = ({ rust }: Pick<OfflineLectureRequest, 'rust'>) => (rust ? 10 : 2);

export const createDiskFullFailure = ({ extInfo }: OfflineLectureRequest): LessonFailure => ({
  code: DISKError,
  errmsg: `磁盘空间小于${DISK_MIN_SIZE}MB, 本次下载需要${extInfo.VideoSize}`,
});
const isDiskFullError = (error: unknown) => /ENOSPC|EDQUOT/.test(messageOf(error));

class LessonError extends Error {
  constructor(
    readonly code: ILectureDownloadCodeNo,
    message: string,
  ) {
    super(message);
  }
}
const createUnreadableError = () => new LessonError(ProgramError, '解密m3u8文件出错!');
const createUnwritableError = () => new LessonError(ProgramError, '下载完成，写入文件出错!');

/** A recording: where it comes from, and where it goes. */
interface Film {
  url: string;
  folder: string;
  playlistName: string;
}

export class LectureDownloader {
  /** Where its playlist will be. */
  readonly playlistPath: string;
  private readonly folder: string;
  private readonly film: Film;
  /** The rooms, if the lesson was held in several. Each has its own recording. */
  private readonly rooms: NonNullable<LessonInfo['files']>;
  private readonly reportProgress: Throttled<LessonProgress>;
  private transfer: { stop(): void } | undefined;
  /** Settles when nothing writes to the lesson's folder any more. */
  private pendingWrites: Promise<unknown> = Promise.resolve();
  /** It was told to stop, or has ended: nothing more is fetched or told. */
  private isOver = false;
  /** Resolves the promise that `start` has returned. */
  private resolveResult: (result: LessonResult) => void = () => {};
  /** Bytes that had come before the speed was measured. */
  private bytesBefore = 0;
  /** All bytes that are there now. */
  private bytes = 0;
  private firstSegmentAt = 0;
  private lastSegmentAt = 0;

  constructor(
    private readonly request: OfflineLectureRequest,
    private readonly listener: LessonListener,
  ) {
    const { extInfo, id, url } = request;
    this.folder = makeVideoPathByData(extInfo?.uid, id);
    this.film = { url, folder: this.folder, playlistName: getM3U8FileNameFromURL(url) };
    this.playlistPath = join(this.folder, this.film.playlistName);
    this.rooms = (extInfo?.files ?? []).filter(room => room.url);
    this.reportProgress = throttle(
      PROGRESS_INTERVAL_MS,
      progress => this.isOver || listener.onProgress(progress),
    );
  }

  /** Downloads the lesson, and returns how that has ended. Complete files stay for the next start. */
  start(): Promise<LessonResult> {
    return new Promise(resolve => {
      this.resolveResult = resolve;
      void this.downloadLesson();
    });
  }

  private async downloadLesson(): Promise<void> {
    try {
      const sidePackageDownloads = this.downloadSidePackages();
      const filmDownloads = this.downloadFilms();
      this.pendingWrites = filmDownloads.catch(() => {});
      const path = await filmDownloads;
      await sidePackageDownloads;
      const size = Math.max(await measureFolder(this.folder), this.request.extInfo.fileSize ?? 0);
      this.finish({ outcome: 'whole', file: { code: SUCCESS, path, total: size, current: size } });
    } catch (error) {
      OfflineLog.error('download error ', this.request.id, messageOf(error));
      this.finish({ outcome: 'failed', failure: this.failureOf(error) });
    }
  }

  /** Settles when the lesson's folder can be deleted. The promise of `start` resolves two seconds after this call. */
  async stop(): Promise<void> {
    this.cancel();
    await this.pendingWrites;
  }

  private cancel(): void {
    if (this.isOver) return;
    this.isOver = true;
    this.reportProgress.cancel();
    this.transfer?.stop();
    setTimeout(() => this.resolveResult({ outcome: 'stopped' }), STOP_TIME_MS);
  }

  private failureOf(error: unknown): LessonFailure {
    if (isDiskFullError(error)) return createDiskFullFailure(this.request);
    return { code: error instanceof LessonError ? error.code : Failed, errmsg: messageOf(error) };
  }

  private finish(result: LessonResult): void {
    if (this.isOver) return;
    this.isOver = true;
    this.reportProgress.cancel();
    this.resolveResult(result);
  }

  private reportInfo(info: Parameters<LessonListener['onInfo']>[0]): void {
    if (!this.isOver) this.listener.onInfo(info);
  }

  private async makeFolder({ folder, playlistName }: Film): Promise<string> {
    try {
      if (!folder || !playlistName) throw new Error('the lesson names no place of its own');
      await mkdir(folder, { recursive: true });
      // What a killed run has left half-written.
      const partialNames = (await readdir(folder)).filter(name => name.endsWith('.part'));
      for (const name of partialNames) await rm(join(folder, name), { force: true });
      return join(folder, playlistName);
    } catch (error) {
      OfflineLog.error('创建目录失败', folder);
      throw new LessonError(ProgramError, `创建目录失败，${messageOf(error)}`);
    }
  }

  /** Downloads the packages beside the film. Never fails, because a lesson can be seen without them. */
  private async downloadSidePackages(): Promise<void> {
    const { uiConfigData, themeConfigData } = this.request.extInfo;
    const hasContent = (side?: object) => side && Object.keys(side).length > 0;
    await Promise.all([
      hasContent(uiConfigData) &&
        justDownloadUIConfig(uiConfigData!).then(uiConfig => this.reportInfo({ uiConfig: uiConfig ?? {} })),
      hasContent(themeConfigData) &&
        justDownloadUITheme(themeConfigData!).then(themeConfig => this.reportInfo({ themeConfig })),
    ]);
  }

  /**
   * Downloads the playlist and returns its text, which is empty when the download was stopped. The stored playlist
   * stays, and so stays playable, until the lesson is complete again.
   */
  private async downloadPlaylist({ url, folder, playlistName }: Film): Promise<string> {
    if (this.isOver) return '';
    const fileName = `${playlistName}.new`;
    const transfer = new Downloader(url, folder, {
      fileName,
      override: true,
      timeout: PLAYLIST_SILENCE_MS,
      recoveryLimit: RECOVERY_LIMIT_MS,
    });
    this.transfer = transfer;
    const file = await transfer.start();
    if (!file) return '';
    const content = await readFile(file.filePath, 'utf8');
    await rm(file.filePath, { force: true });
    this.bytes += file.totalSize;
    const text = decodeM3u8({ content, filename: playlistName });
    if (text) return text;
    OfflineLog.error('decodeM3u8 content length 0');
    throw createUnreadableError();
  }

  /** Downloads the film of each room, and the lesson's own one last. Returns the path of that one's playlist. */
  private async downloadFilms(): Promise<string> {
    const { film, rooms } = this;
    for (const room of rooms) {
      const url = String(room.url);
      const name = String(room.liveRoomId);
      if (url === film.url) room.path = join(film.folder, film.playlistName);
      else if (isPlainName(name)) {
        room.path = await this.downloadFilm({
          url,
          folder: join(film.folder, name),
          playlistName: getM3U8FileNameFromURL(url),
        });
      }
    }
    const path = await this.downloadFilm(film);
    if (rooms.length > 0) this.reportInfo({ files: this.request.extInfo.files });
    return path;
  }

  /** Downloads a film, and returns the path of its playlist. */
  private async downloadFilm(film: Film): Promise<string> {
    const path = await this.makeFolder(film);
    const playlist = await this.downloadPlaylist(film);
    if (this.isOver) return path;
    const fileNames = fileNamesOf(playlist);
    await this.downloadSegments(film, fileNames);
    await this.storePlaylist(path, playlist, fileNames);
    return path;
  }

  private async downloadSegments({ folder }: Film, fileNames: Map<string, string>): Promise<void> {
    const entries = [...fileNames].map(([line, fileName]) => ({
      url: line.trim(),
      fileName,
      targetPath: folder,
    }));
    const missingSegments: BatchEntry[] = [];
    let foundBytes = 0;
    for (const entry of entries) {
      const size = await this.measureSegment(entry);
      if (size > 0) foundBytes += size;
      else missingSegments.push(entry);
    }
    this.bytesBefore += foundBytes;
    this.bytes += foundBytes;
    OfflineLog.info(
      'download ts file ',
      entries.length,
      `${missingSegments.length} files need download`,
      foundBytes,
    );
    if (missingSegments.length > 0 && !this.isOver) await this.fetchSegments(missingSegments);
    for (const entry of missingSegments) {
      if (this.isOver) return;
      if ((await this.measureSegment(entry)) === 0)
        throw new LessonError(Failed, `${entry.fileName} is no film`);
    }
  }

  /**
   * Size of a segment that is on the disk, else 0. A file of text counts as missing: the network of a hotel may have
   * sent its sign-in page in place of the segment, or a server an error.
   */
  private async measureSegment({ fileName, targetPath }: BatchEntry): Promise<number> {
    const file = await open(join(targetPath, fileName)).catch(() => undefined);
    if (!file) return 0;
    try {
      const { buffer, bytesRead } = await file.read(Buffer.alloc(64), 0, 64, 0);
      return isText(buffer.subarray(0, bytesRead)) ? 0 : (await file.stat()).size;
    } finally {
      await file.close();
    }
  }

  private async fetchSegments(missingSegments: BatchEntry[]): Promise<void> {
    let failure: Error | undefined;
    const batch = new BatchDownload(
      missingSegments,
      { parallel: threadCountOf(this.request), whenErrorStop: true },
      {
        onEndSingle: ({ downloadedSize }) => this.countSegment(downloadedSize),
        onError: error => {
          failure ??= new LessonError(error.kind === 'disk' ? ProgramError : Failed, messageOf(error));
        },
      },
    );
    this.transfer = batch;
    await batch.start();
    if (failure) throw failure;
  }

  /** Reports the progress after each complete segment. */
  private countSegment(downloadedBytes: number): void {
    const now = Date.now();
    const isFirst = now - this.lastSegmentAt > LONG_PAUSE_MS;
    if (isFirst) [this.firstSegmentAt, this.bytesBefore] = [now, this.bytes];
    this.lastSegmentAt = now;
    this.bytes += downloadedBytes;
    const fetchedBytes = this.bytes - this.bytesBefore;
    this.reportProgress({
      type: 'progress',
      path: this.playlistPath,
      total:
        this.request.extInfo.fileSize ??
        this.rooms.reduce((sum, room) => sum + (Number(room.fileSize) || 0), 0),
      current: this.bytes,
      // The first speed is random: there is nothing to measure yet, and a download that begins at 0 looks stuck.
      speed: isFirst
        ? randomInt(HIGHEST_FIRST_SPEED + 1)
        : Math.round(fetchedBytes / Math.max(now - this.firstSegmentAt, 1)),
    });
  }

  private async storePlaylist(path: string, text: string, fileNames: Map<string, string>): Promise<void> {
    if (this.isOver) return;
    const localPlaylist = replaceTSList(text, line => fileNames.get(line) ?? line);
    const content = encodeM3u8({ content: localPlaylist, filename: basename(path) });
    if (!content) throw createUnwritableError();
    try {
      await writeWhole(path, content);
      OfflineLog.info('fs write done');
    } catch (error) {
      OfflineLog.error('fs write failed ', path, messageOf(error));
      throw createUnwritableError();
    }
  }
}

/**
 * The segments' file names, by their lines in the playlist. Fails when there are none: the lesson would count as
 * complete and show nothing.
 */
function fileNamesOf(playlist: string): Map<string, string> {
  const fileNames = chooseSegmentFileNames(playlist);
  if (!fileNames?.size || ![...fileNames.keys()].every(line => URL.canParse(line.trim())))
    throw createUnreadableError();
  return fileNames;
}

/** Whether a file begins with text. The bytes of a film, encrypted or not, are never valid text. */
function isText(beginning: Uint8Array): boolean {
  try {
    const text = new TextDecoder('utf-8', { fatal: true }).decode(beginning, { stream: true });
    // biome-ignore lint/suspicious/noControlCharactersInRegex: these tell text from anything else.
    return !/[\0-\x08\x0e-\x1f]/.test(text);
  } catch {
    return false;
  }
}

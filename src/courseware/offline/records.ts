/** What pages ask of offline lessons, and what is kept of them. */
import type {
  ILectureDownloadCodeNo,
  ILectureDownloadListStatus,
  LectureDownloadType,
} from '../../vocabulary';

/** A package that a lesson needs beside its film. */
export interface SidePackage {
  sourceType: number;
  digest: string;
  url?: string;
  /** The first address counts; without any, `url` does. */
  cdnUrlList?: { url: string }[];
}

export interface LessonInfo {
  uid: number | string;
  lessonId?: number;
  /** Bytes, as the service declares them. */
  fileSize?: number;
  /** Megabytes, as the student is told. */
  VideoSize?: number | string;
  uiConfigData?: Partial<SidePackage>;
  themeConfigData?: Partial<SidePackage>;
  /** From the unpacked packages. */
  uiConfig?: object;
  themeConfig?: { path: string };
  [fact: string]: unknown;
}

export interface OfflineLectureRequest {
  id: string;
  type: LectureDownloadType;
  url: string;
  /** Where a single file goes. */
  path?: string;
  /** Chooses how many files are fetched at once. Absent: no figures are reported. */
  rust?: number | boolean | null;
  extInfo: LessonInfo;
  [field: string]: unknown;
}

export interface OfflineLectureRecord extends OfflineLectureRequest {
  status: ILectureDownloadListStatus;
  current: number;
  total: number;
  code?: ILectureDownloadCodeNo;
  errmsg?: string;
  /** Percent. */
  playProgress?: number;
  /** Taken over from an older client. */
  _convert?: boolean;
}

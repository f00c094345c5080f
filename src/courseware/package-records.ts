/** One package on its way from the service's list to a folder. */
import type { DownloadErrorCode, ServerSourceItem } from '../vocabulary';

export interface CoursewareDownloadItem {
  /** Addresses of the same zip, tried in this order. */
  url: string[];
  /** Folder of the zip. */
  targetPath: string;
  /** Named by its digest. */
  fileName: string;
  /** What the service says of it. */
  extData: ServerSourceItem & {
    sourceTypeName: string;
    /** The folder is the package's own; otherwise it is laid over what others have put there. */
    unzipRemovePath: boolean;
    /** The lesson. */
    tag_id: string;
  };
  fullPath: string;
  /** Empty for a package that names no place of its own. */
  targetUnzipPath: string;
  tid?: number | string;
  /** The folder in which a program looks for its resources. */
  sourceRootPath: string;
  resourceSplitConfig: boolean;
  /** Kilobytes. */
  resourceSize?: number;
}

export interface CoursewareDownloadResult {
  fileName: string;
  zipPath: string;
  unzipPath: string;
  sourceType: number;
  sourceTypeName: string;
  sourceRootPath: string;
  tag_id: string;
  tid?: number | string;
  resourceSplitConfig: boolean;
  /** Bytes; both are 0 when the zip was there. */
  totalSize: number;
  useCache: boolean;
  downloadedSize: number;
}

export interface DownloadTaskError {
  sourceType: number;
  type: DownloadErrorCode;
  /** The code, "_" and the source type. */
  errType: string;
  message: string;
}

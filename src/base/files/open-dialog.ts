import { readFile, stat } from 'node:fs/promises';
import { desktop, windows } from '../../shell';
import type { OpenDialogOptions, Window } from '../../shell/types';

export interface OpenDialogRequest
  extends Pick<OpenDialogOptions, 'title' | 'defaultPath' | 'filters' | 'properties'> {
  /** MB; larger files are left out of the answer. */
  maxFileSize?: number;
  /** Returns the files' contents too, as Base64 text. */
  useBase64?: boolean;
}

export interface OpenDialogAnswer {
  canceled: boolean;
  filePaths: string[];
  /** In the order of the paths; empty for a file that can't be read. */
  contents: string[];
}

export async function showOpenDialog(
  request: OpenDialogRequest = {},
  window: Window | null = windows.focused(),
): Promise<OpenDialogAnswer> {
  const { title = '选择文件', defaultPath, filters = [], properties = ['openFile'] } = request;
  const selection = await desktop.showOpenDialog(window, { title, defaultPath, filters, properties });
  if (selection.canceled) return { canceled: true, filePaths: [], contents: [] };

  const filePaths = await dropLargeFiles(request.maxFileSize ?? 0, selection.filePaths);
  const contents = request.useBase64 ? await Promise.all(filePaths.map(readAsBase64)) : [];
  return { canceled: false, filePaths, contents };
}

/** A file whose size can't be read counts as too large. */
async function dropLargeFiles(maxMegabytes: number, paths: string[]): Promise<string[]> {
  if (maxMegabytes <= 0) return paths;
  const sizes = await Promise.all(paths.map(sizeOf));
  return paths.filter((_, index) => sizes[index]! <= maxMegabytes * 1024 * 1024);
}

async function sizeOf(path: string): Promise<number> {
  try {
    return (await stat(path)).size;
  } catch (error) {
    console.log(path, error);
    return Number.POSITIVE_INFINITY;
  }
}

const readAsBase64 = (path: string) => readFile(path, 'base64').catch(() => '');

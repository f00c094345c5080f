import type { Data, Handler } from '../native/reply';

/** A page of one of the service's modules. */
export interface Target extends Data {
  module?: string;
  page?: string;
  /** The query, which is appended to the address unchanged: "?lesson=3". */
  params?: string;
}

export interface WindowOpeners {
  core_openWindow(options: Data, handler?: Handler): Promise<unknown>;
  core_openUrl(options: Data, handler?: Handler): Promise<unknown>;
}

/** The key by which an app knows a page; the app has the address itself. */
export const createPageKey = ({ module, page, params = '' }: Target) =>
  `qel://${module}/page/${page}${params}`;
export const createPagePath = ({ module, page, params = '' }: Target, folder: string) =>
  `${folder}${module}/${page}.html${params}`;

import type { Data, Handler } from '../native/reply';

/** A page of one of the service's modules. */
export interface Target extends Data {
  module?: string;
  page?: string;
  /** Stands behind the address as it is: "?lesson=3". */
  params?: string;
}

export interface Windows {
  core_openWindow(options: Data, answer?: Handler): Promise<unknown>;
  core_openUrl(options: Data, answer?: Handler): Promise<unknown>;
}

/** An app knows pages by keys, and has the address itself. */
export const pageKey = ({ module, page, params = '' }: Target) => `qel://${module}/page/${page}${params}`;
export const pagePath = ({ module, page, params = '' }: Target, folder: string) =>
  `${folder}${module}/${page}.html${params}`;

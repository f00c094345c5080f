/** The persisted store, which the main process and all pages share. */
import { channelsFor } from './channel';

export type StoreRecord = Record<string, unknown>;

/** A write as it happened, ready to be repeated on another copy of the document. */
export interface StoreChange {
  action: 'set' | 'del';
  key: string;
  /** In stored form; a "del" has none. */
  value?: unknown;
}
export interface StoreRequest {
  action: 'get' | 'set' | 'del';
  key: string;
  value?: unknown;
}
/** A change that a page has made. All pages are told of it; that page recognises its own change by the id. */
export interface PageChange extends StoreChange {
  id?: string;
}

const { request, question } = channelsFor('calling');

const listWrittenKeys = ({ action, key }: Pick<StoreRequest, 'action' | 'key'>) => [action !== 'get' && key];

export const storeChannels = {
  /** The answer of a "get" is the value. */
  'store-sync': question<(request: StoreRequest) => unknown>({ stores: listWrittenKeys }),
  'store-async': request<(request: StoreRequest) => unknown>({ stores: listWrittenKeys }),
};

export const storeCopyChannels = {
  /** The answer is a copy of the store. The page is told every change from then on, its own included. */
  'store-follow': question<() => StoreRecord>(),
  /** What the page has changed in its copy. */
  'store-change': request<(change: PageChange) => void>({ stores: listWrittenKeys }),
};

export interface StorePushes {
  'store-changed'(change: PageChange): void;
}

import type { ResourceType } from '../../shell/types';

/** Loads a document, of a page or of a frame in it. */
export const isDocumentRequest = (type: ResourceType) => type === 'mainFrame' || type === 'subFrame';

/** Loads a document, or is a call of a page's script (XHR or `fetch`). */
export const isDocumentOrCall = (type: ResourceType) => type === 'xhr' || isDocumentRequest(type);

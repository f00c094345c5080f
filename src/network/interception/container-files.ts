import type { RequestDetails } from '../../shell/types';
import { qelliveprotocol } from '../../vocabulary';
import { isServicePage } from '../service-pages';

/** A frame that shows nothing yet, or what the page around it has written into it. */
const isEmpty = (url: string) => url === '' || url.startsWith('about:');

/**
 * The scheme of container files reaches every file of the disk. It answers pages of the service and of the client, if
 * no other page has a hand in them.
 */
export function isRefused({ url, page, frame }: Pick<RequestDetails, 'url' | 'page' | 'frame'>): boolean {
  if (!url.startsWith(`${qelliveprotocol}:`) || !frame) return false;
  const pages = [frame.url, ...frame.around].filter(address => !isEmpty(address));
  // Only the client itself loads something into an empty page.
  return pages.length === 0 ? page === null : !pages.every(isServicePage);
}

import { category } from './logger';

const BackgroundLog = category('Background');

/** For work that is started and not waited for: its failure is logged and ends there. */
export function inBackground(label: string, work: Promise<unknown>): void {
  work.catch(error => BackgroundLog.error(`${label} failed:`, error));
}

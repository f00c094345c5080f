import { category } from './logger';

const BackgroundLog = category('Background');

/** For work that nobody awaits: logs its failure, which would otherwise be an unhandled rejection. */
export function inBackground(label: string, work: Promise<unknown>): void {
  work.catch(error => BackgroundLog.error(`${label} failed:`, error));
}

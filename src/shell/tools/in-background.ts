import { ShellError } from './errors';

/**
 * Runs work that nobody awaits, and logs its failure. That a window or page has closed or crashed meanwhile is no
 * failure.
 */
export function inBackground(work: Promise<unknown>): void {
  work.catch(error => {
    const isGone = error instanceof ShellError && (error.kind === 'closed' || error.kind === 'crashed');
    if (!isGone) console.error(error);
  });
}

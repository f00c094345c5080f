import { ShellError } from './errors';

/** For work that nobody waits for. A window or page that has gone meanwhile needs none of it; other failures are told. */
export function inBackground(work: Promise<unknown>): void {
  work.catch(error => {
    const isOver = error instanceof ShellError && (error.kind === 'closed' || error.kind === 'crashed');
    if (!isOver) console.error(error);
  });
}

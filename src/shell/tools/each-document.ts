/**
 * Runs in a frame: calls `begin` for its document, and again for the next one if the script outlives the first, as
 * `FRAME_SCRIPT` explains.
 */
export function forEachDocument(begin: () => void): void {
  begin();
  // The next document is there when the timer ends, but still empty. Any other page ends before.
  addEventListener('pagehide', () => setTimeout(begin), true);
}

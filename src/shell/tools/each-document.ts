/**
 * Runs in a frame: calls `begin` for its document, and again for the next one if the script outlives the first, as
 * `FRAME_SCRIPT` explains.
 */
export function forEachDocument(begin: () => void): void {
  begin();
  // When the timer ends, the next document is there, but still empty. If the script ends with its document, so does the timer.
  addEventListener('pagehide', () => setTimeout(begin), true);
}

/**
 * Runs in a frame: calls `begin` for its document. If the page around has reached into the frame before the frame's own page
 * was there, the browser has started the client's scripts in the first, empty document, and keeps them for the next one. Then
 * it calls `begin` again.
 */
export function forEachDocument(begin: () => void): void {
  begin();
  // The next document is there when the timer ends, but still empty. Any other page ends before.
  addEventListener('pagehide', () => setTimeout(begin), true);
}

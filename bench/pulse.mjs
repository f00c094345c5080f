/**
 * Loaded into a client before its first line: notes every few milliseconds how long the event loop has been busy so
 * far, and writes the notes to the file named in PULSE_FILE when the client ends.
 */
import { writeFileSync } from 'node:fs';
import { isMainThread } from 'node:worker_threads';

// Otherwise programs that the client starts would load this file, too.
delete process.env.NODE_OPTIONS;

if (isMainThread) {
  const samples = [];
  setInterval(() => samples.push([Date.now(), performance.eventLoopUtilization().active]), 2).unref();
  process.on('exit', () => writeFileSync(process.env.PULSE_FILE, JSON.stringify(samples)));
}

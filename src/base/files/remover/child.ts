/** Deletes a folder, in a process that goes on after the client that started it has ended. */
import { rmSync } from 'node:fs';

// The scanner of a Windows computer, or the browser that has just ended, may still hold some of the files.
rmSync(process.argv[2]!, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });

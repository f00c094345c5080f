import os from 'node:os';

/** Undefined if the system can't list them: on a few computers it always fails. */
export function readNetworkInterfaces(): ReturnType<typeof os.networkInterfaces> | undefined {
  try {
    return os.networkInterfaces();
  } catch {
    return undefined;
  }
}

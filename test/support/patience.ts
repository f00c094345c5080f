import { vi } from 'vitest';

/** For computers that are much slower, as Windows under Wine is. */
const PATIENCE = Number(process.env.VELMORA_PATIENCE) || 1;
/** Vitest's own second is too short for a machine busy with other work (ms). */
const LIMIT = 5000;

const { waitFor } = vi;
vi.waitFor = (look, options = {}) => {
  const { timeout = LIMIT, interval } = typeof options === 'number' ? { timeout: options } : options;
  return waitFor(look, { timeout: timeout * PATIENCE, interval });
};

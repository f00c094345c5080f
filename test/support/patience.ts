import { vi } from 'vitest';
import { PATIENCE } from '../../driver/patience';

/** Milliseconds. Vitest's own second is too short for a machine busy with other work. */
const LIMIT = 5000;

const { waitFor } = vi;
vi.waitFor = (look, options = {}) => {
  const { timeout = LIMIT, interval } = typeof options === 'number' ? { timeout: options } : options;
  return waitFor(look, { timeout: timeout * PATIENCE, interval });
};

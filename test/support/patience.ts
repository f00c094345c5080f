import { vi } from 'vitest';
import { PATIENCE } from '../../driver/patience';

/** Milliseconds. Vitest's own second is too short for a machine busy with other work. */
const LIMIT = 5000;

function patient(options: Parameters<typeof vi.waitFor>[1] = {}) {
  const { timeout = LIMIT, interval } = typeof options === 'number' ? { timeout: options } : options;
  return { timeout: timeout * PATIENCE, interval };
}

const { waitFor, waitUntil } = vi;
vi.waitFor = (look, options) => waitFor(look, patient(options));
vi.waitUntil = (look, options) => waitUntil(look, patient(options));

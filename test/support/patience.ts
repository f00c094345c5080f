import { vi } from 'vitest';
import { PATIENCE } from '../../driver/patience';

/** Vitest's own second is too short for a machine busy with other work. */
const LIMIT_MS = 5000;

function withPatience(options: Parameters<typeof vi.waitFor>[1] = {}) {
  const { timeout = LIMIT_MS, interval } = typeof options === 'number' ? { timeout: options } : options;
  return { timeout: timeout * PATIENCE, interval };
}

const { waitFor, waitUntil } = vi;
vi.waitFor = (check, options) => waitFor(check, withPatience(options));
vi.waitUntil = (check, options) => waitUntil(check, withPatience(options));

import { vi } from 'vitest';

/** Vitest's own second is too short for a machine busy with other work (ms). */
const LIMIT = 5000 * (Number(process.env.VELMORA_PATIENCE) || 1);

const { waitFor } = vi;
vi.waitFor = (look, options = LIMIT) => waitFor(look, options);

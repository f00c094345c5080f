/** A factor for all time limits in tests. Set it above 1 where tests run much slower, as on Windows under Wine. */
export const PATIENCE = Number(process.env.VELMORA_PATIENCE) || 1;

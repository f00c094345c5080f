/** Times every limit of tests: a computer may be much slower than the one they were made for, as Windows under Wine is. */
export const PATIENCE = Number(process.env.VELMORA_PATIENCE) || 1;

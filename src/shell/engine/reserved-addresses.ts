/** A host that exists in the engine's requests only: the shell answers there what its scripts in pages ask. */
export const RESERVED_HOST = 'window.shell';

/** Where a page that stands still fetches its answer. The key of its message follows. */
export const ANSWER_ADDRESS = `https://${RESERVED_HOST}/answer/`;

/** An address without content: whoever navigates there stays where he is, and what was on its way is given up. */
export const NO_CONTENT = `https://${RESERVED_HOST}/nowhere`;

/** Stands for "about:blank", which the engine loads in a frame without a word to the shell. */
export const EMPTY_PAGE = `https://${RESERVED_HOST}/empty`;

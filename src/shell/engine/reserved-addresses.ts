/**
 * A host that doesn't exist: the shell intercepts the requests to it, which its own scripts in pages make, and
 * answers them.
 */
export const RESERVED_HOST = 'window.shell';

/** The address from which a blocked page fetches the answer to a synchronous call. The key of the call follows. */
export const ANSWER_ADDRESS = `https://${RESERVED_HOST}/answer/`;

/**
 * An address that is answered without content: a frame that is sent there keeps its page, and its pending load is
 * aborted.
 */
export const NO_CONTENT_ADDRESS = `https://${RESERVED_HOST}/nowhere`;

/** Replaces "about:blank", which the engine loads in a frame without reporting it to the shell. */
export const EMPTY_PAGE_ADDRESS = `https://${RESERVED_HOST}/empty`;

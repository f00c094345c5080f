/** The build replaces `globalThis` with this, because old web views lack it. Servers have no `self`. */
const own = typeof self === 'undefined' ? global : self;

export { own as globalThis };

/** The build puts this in the place of `globalThis`, which old web views don't know. Servers that render pages have no `self`. */
const own = typeof self === 'undefined' ? global : self;

export { own as globalThis };

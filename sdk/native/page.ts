/** The page's globals by name: the app around a page calls them, and so do other copies of these packages. */
export const page = globalThis as unknown as Record<string, unknown>;

/** True if the page comes from its author's own computer, whose server then plays the app. */
export const isLocalOrigin = typeof location !== 'undefined' && /localhost|127.0.0.1/.test(location.origin);

/** Empty where a server renders the page. */
export const userAgent = typeof navigator === 'undefined' ? '' : navigator.userAgent;

export const createUniqueId = (): string =>
  'xxxxxxxx_xxxx_4xxx_yxxx_xxxxxxxxxxxx'.replace(/[xy]/g, letter => {
    const digit = Math.floor(Math.random() * 16);
    return (letter === 'x' ? digit : 8 + (digit % 4)).toString(16);
  });

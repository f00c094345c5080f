/** What docks and task bars call the client's windows, and the title of a window that has none of its own. */
export const PRODUCT_NAME = 'Velmora';

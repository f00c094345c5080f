/** Shows another view: `routes.ts` follows the address. That file loads the views, so they can't import it. */
export const goTo = (path: string): void => {
  location.hash = path;
};

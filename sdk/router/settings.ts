/** Where the pages of the service's modules lie. */
export const MAIN_HOST = 'www.velmora.example';
export const MAIN_ORIGIN = `https://${MAIN_HOST}`;
export const PAGES = '/static/hy/';
const ROUTES = `${MAIN_ORIGIN}/route`;
export const ROUTE_TABLES = {
  online: () => `${ROUTES}/online/`,
  tips: () => `${ROUTES}/tips/`,
  docker: (name: string) => `${ROUTES}/${name}/`,
};
/** Under which the route tables know pages of this kind. */
export const PLATFORM = 'h5';

/// <reference types="vite/client" />
/** The host of the service's pages. The build takes it from the environment. */
const { VITE_ONLINE_HOST = 'https://www.velmora.example' } = import.meta.env;
export const { host: MAIN_HOST, origin: MAIN_ORIGIN } = new URL(VITE_ONLINE_HOST);
export const PAGES_PATH = '/static/hy/';
const ROUTES = `${MAIN_ORIGIN}/route`;
export const ROUTE_TABLES = {
  online: () => `${ROUTES}/online/`,
  tips: () => `${ROUTES}/tips/`,
  docker: (name: string) => `${ROUTES}/${name}/`,
};
/** The name under which the route tables know pages of this kind. */
export const PLATFORM = 'h5';

/** The page's four views, each fetched when it is first entered. The address says behind "#" which one is shown. */
import { type Component, defineAsyncComponent, shallowRef } from 'vue';

interface Route {
  name: string;
  view: Component;
}
const view = (load: () => Promise<{ default: Component }>) =>
  defineAsyncComponent(() => load().then(({ default: component }) => component));

const ROUTES: Readonly<Record<string, Route>> = {
  '/': { name: 'homepage', view: view(() => import('./HomeView.vue')) },
  '/nologin': { name: 'nologin', view: view(() => import('./NoLoginView.vue')) },
  '/cache': { name: 'cache', view: view(() => import('./CacheView.vue')) },
  '/timetables': { name: 'timetables', view: view(() => import('./TimetablesView.vue')) },
};

const pathShown = () => location.hash.slice(1) || '/';
const routeShown = (): Route | undefined => ROUTES[pathShown()];

/** Undefined if the address names no view. */
export const route = shallowRef(routeShown());
addEventListener('hashchange', () => {
  route.value = routeShown();
});

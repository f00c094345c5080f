/** The page's four views, each fetched when it is first entered. The address says behind "#" which one is shown. */
import { type Component, defineAsyncComponent, shallowRef } from 'vue';

interface Route {
  name: string;
  view: Component;
}
const lazyView = (load: () => Promise<{ default: Component }>) =>
  defineAsyncComponent(() => load().then(({ default: component }) => component));

const ROUTES: Readonly<Record<string, Route>> = {
  '/': { name: 'homepage', view: lazyView(() => import('./HomeView.vue')) },
  '/nologin': { name: 'nologin', view: lazyView(() => import('./NoLoginView.vue')) },
  '/cache': { name: 'cache', view: lazyView(() => import('./CacheView.vue')) },
  '/timetables': { name: 'timetables', view: lazyView(() => import('./TimetablesView.vue')) },
};

const readPath = () => location.hash.slice(1) || '/';
const findRoute = (): Route | undefined => ROUTES[readPath()];

/** Undefined if the address names no view. */
export const route = shallowRef(findRoute());
addEventListener('hashchange', () => {
  route.value = findRoute();
});

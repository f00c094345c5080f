/** The page's four views, each fetched when it is first entered. The address says behind "#" which one is shown. */
import { type Component, defineAsyncComponent, shallowRef } from 'vue';

interface Route {
  name: string;
  view: Component;
}
const createLazyView = (load: () => Promise<{ default: Component }>) =>
  defineAsyncComponent(() => load().then(({ default: component }) => component));

const ROUTES: Readonly<Record<string, Route>> = {
  '/': { name: 'homepage', view: createLazyView(() => import('./HomeView.vue')) },
  '/nologin': { name: 'nologin', view: createLazyView(() => import('./NoLoginView.vue')) },
  '/cache': { name: 'cache', view: createLazyView(() => import('./CacheView.vue')) },
  '/timetables': { name: 'timetables', view: createLazyView(() => import('./TimetablesView.vue')) },
};

const readPath = () => location.hash.slice(1) || '/';
const findRoute = (): Route | undefined => ROUTES[readPath()];

/** Undefined if the address names no view. */
export const route = shallowRef(findRoute());
addEventListener('hashchange', () => {
  route.value = findRoute();
});

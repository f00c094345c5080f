/**
 * The page with the overlays of an AI class. `Common` is the root in the view that stays for the whole class,
 * `MenuPage` in the view that shows only the lesson's catalogue.
 */
import { createApp } from 'vue';
import { ignoreStrayClicks } from '../../kit/stray-clicks';
import '../../kit/theme.css';
import Common from './Common.vue';
import { setupFlexible } from './flexible';
import { hostKey, wrapHost } from './host';
import { stuloggerRegister } from './logger';
import MenuPage from './menu/MenuPage.vue';

const isMenu = () => location.hash.replace(/^#\//, '') === 'menu';

stuloggerRegister();
ignoreStrayClicks();
createApp(isMenu() ? MenuPage : Common)
  .provide(hostKey, wrapHost())
  .mount('#app');
setupFlexible();

/** The update page as the older windows have it: its words differ, and it reaches the client through `updateFlow`. */
import { createApp } from 'vue';
import '../kit/theme.css';
import { hostObjects } from '../kit/host-objects';
import { ignoreStrayClicks } from '../kit/stray-clicks';
import UpdatePage from '../update/UpdatePage.vue';
import { OLDER_PAGE, type UpdateConnection } from '../update/update-state';

const { appName, appTitle = '' } = hostObjects.EV2Client?.appConfig ?? {};
document.title = appTitle;
const { updateFlow } = globalThis as { updateFlow?: UpdateConnection };
ignoreStrayClicks();
createApp(UpdatePage, { connection: updateFlow, kind: OLDER_PAGE, appName }).mount('#app');

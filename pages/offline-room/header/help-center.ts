import { createApp } from 'vue';
import RoomHelpCenter from './RoomHelpCenter.vue';

/** A panel over the page, until the student closes it. */
export function openHelpCenter(): void {
  const place = document.body.appendChild(document.createElement('div'));
  const app = createApp(RoomHelpCenter, {
    onClose() {
      app.unmount();
      place.remove();
    },
  });
  app.mount(place);
}

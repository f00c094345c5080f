import { computed, reactive, ref, watch } from 'vue';
import type { OnAir } from '../class/lessons';
import type { LiveTeacher } from '../room-facts';
import type { RoomClient } from './hosts';

/** The teacher at the camera. The client plays picture and voice as long as the teacher is on air. */
export function useLiveTeacher({ address, token, ...initial }: LiveTeacher, client: RoomClient | undefined) {
  const onAir = ref<OnAir>(initial.onAir);
  let { at } = initial;
  const isPlaying = ref(false);
  const live = client && new client.QELPLAYER.QelLiveClient();
  const id = live?.distributePlayer() ?? 0;
  live?.on('onFirstVideo', () => {
    isPlaying.value = true;
  });
  // After an interruption the client reconnects by itself.
  for (const event of ['onInterrupted', 'onError']) {
    live?.on(event, () => {
      isPlaying.value = false;
    });
  }
  const ready = live?.initClient('student', token, { api_server: location.origin });
  watch(
    () => onAir.value.picture || onAir.value.sound,
    async isOn => {
      await ready;
      if (isOn) return void live?.pullAndPlay(id, { cdn_url: address });
      live?.stop(id);
      isPlaying.value = false;
    },
    { immediate: true },
  );

  return reactive({
    picture: live?.getElement(id),
    isPlaying,
    isSeen: computed(() => isPlaying.value && onAir.value.picture),
    isMuted: computed(() => isPlaying.value && !onAir.value.sound),
    mute: (on: boolean) => live?.mute(id, on),
    /** Takes an `OnAir` signal. Signals from before the student entered may arrive again, and are ignored. */
    setOnAir({ at: time, ...news }: OnAir & { at: number }) {
      if (time < at) return;
      at = time;
      onAir.value = news;
    },
  });
}

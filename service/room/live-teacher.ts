import { computed, reactive, ref, watch } from 'vue';
import type { OnAir } from '../class/lessons';
import type { LiveTeacher } from '../room-facts';
import type { RoomClient } from './hosts';

/** The teacher at the camera. The client plays picture and voice as long as the teacher is on air. */
export function useLiveTeacher(
  { address, token, ...initialState }: LiveTeacher,
  client: RoomClient | undefined,
) {
  const onAir = ref<OnAir>(initialState.onAir);
  let { at: lastSignalTime } = initialState;
  const isPlaying = ref(false);
  const player = client && new client.QELPLAYER.QelLiveClient();
  const playerId = player?.distributePlayer() ?? 0;
  player?.on('onFirstVideo', () => {
    isPlaying.value = true;
  });
  // After an interruption the client reconnects by itself.
  for (const eventName of ['onInterrupted', 'onError']) {
    player?.on(eventName, () => {
      isPlaying.value = false;
    });
  }
  const whenReady = player?.initClient('student', token, { api_server: location.origin });
  watch(
    () => onAir.value.picture || onAir.value.sound,
    async isOn => {
      await whenReady;
      if (isOn) return void player?.pullAndPlay(playerId, { cdn_url: address });
      player?.stop(playerId);
      isPlaying.value = false;
    },
    { immediate: true },
  );

  return reactive({
    picture: player?.getElement(playerId),
    isPlaying,
    isSeen: computed(() => isPlaying.value && onAir.value.picture),
    isMicrophoneOff: computed(() => isPlaying.value && !onAir.value.sound),
    setMuted: (isMuted: boolean) => player?.mute(playerId, isMuted),
    /** Takes an `OnAir` signal. Signals from before the student entered may arrive again, and are ignored. */
    setOnAir({ at: time, ...newOnAir }: OnAir & { at: number }) {
      if (time < lastSignalTime) return;
      lastSignalTime = time;
      onAir.value = newOnAir;
    },
  });
}

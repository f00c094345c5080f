/** The teacher's camera and microphone. Each student in class gets a separate connection, directly from this page. */
import { reactive, ref, shallowRef, watch } from 'vue';
import type { OnAir } from '../class/lessons';
import type { DeskEvents } from '../peers/live';

/** The shape of the place in the classroom. */
const PICTURE_SIZE = { width: 640, height: 480 };
/** How long a student has to connect. */
const CONNECT_LIMIT_MS = 30_000;

const FAULT_MESSAGES: Record<string, string> = {
  NotAllowedError: '浏览器不允许使用摄像头和麦克风。请点地址栏左边的图标，允许以后再打开。',
  NotFoundError: '这台电脑没有摄像头，也没有麦克风。',
  NotReadableError: '摄像头正被别的程序使用。关掉那个程序以后，再打开一次。',
};

/** A computer may have only one of the two. */
async function openDevices(): Promise<MediaStream> {
  const { mediaDevices } = navigator;
  try {
    return await mediaDevices.getUserMedia({ video: PICTURE_SIZE, audio: true });
  } catch (error) {
    if ((error as Error).name === 'NotAllowedError') throw error;
    const openCamera = () => mediaDevices.getUserMedia({ video: PICTURE_SIZE });
    return mediaDevices.getUserMedia({ audio: true }).catch(openCamera);
  }
}

/** `getRoomId` returns the id of the teacher's class. `onChange` is called when picture or sound is turned on or off. */
export function useCamera(getRoomId: () => number | undefined, onChange: (onAir: OnAir) => void) {
  const stream = shallowRef<MediaStream>();
  const onAir = reactive<OnAir>({ picture: false, sound: false });
  const fault = ref('');
  const connections = new Map<string, RTCPeerConnection>();
  const watcherCount = ref(0);
  let events: EventSource | undefined;
  let isOpening = false;

  async function open(): Promise<void> {
    // A double click would open the camera twice, and the button to close it would only close one.
    if (isOpening) return;
    // Without a network, not even two browsers on the same computer can connect.
    fault.value = navigator.onLine ? '' : '这台电脑没有连上网络，画面传不出去。连上以后，再打开一次。';
    if (fault.value) return;
    isOpening = true;
    try {
      const openedStream = await openDevices();
      onAir.picture = openedStream.getVideoTracks().length > 0;
      onAir.sound = openedStream.getAudioTracks().length > 0;
      for (const track of openedStream.getTracks()) {
        track.onended = () => close('摄像头或麦克风断开了。接好以后，再打开一次。');
      }
      stream.value = openedStream;
    } catch (error) {
      const { name, message } = error as Error;
      fault.value = FAULT_MESSAGES[name] ?? `摄像头没有打开：${message}`;
    } finally {
      isOpening = false;
    }
  }

  function close(reason = ''): void {
    fault.value = reason;
    for (const track of stream.value?.getTracks() ?? []) track.stop();
    stream.value = undefined;
    Object.assign(onAir, { picture: false, sound: false });
  }

  /** Pauses the picture or the sound, or goes on with it. */
  function toggle(part: keyof OnAir): void {
    onAir[part] = !onAir[part];
    const tracks = part === 'picture' ? stream.value?.getVideoTracks() : stream.value?.getAudioTracks();
    for (const track of tracks ?? []) track.enabled = onAir[part];
    onChange({ ...onAir });
  }

  function countWatchers(): void {
    const allConnections = [...connections.values()];
    watcherCount.value = allConnections.filter(
      ({ connectionState }) => connectionState === 'connected',
    ).length;
  }

  function disconnect(studentId: string): void {
    connections.get(studentId)?.close();
    connections.delete(studentId);
    countWatchers();
  }

  /** Connects with a student. Nothing is sent after the answer, so it has to name all addresses of this computer. */
  async function answerOffer({ studentId, sdp }: DeskEvents['offer'], deskAddress: string): Promise<void> {
    const connection = new RTCPeerConnection();
    connections.set(studentId, connection);
    connection.onconnectionstatechange = () =>
      connection.connectionState === 'failed' ? disconnect(studentId) : countWatchers();
    for (const track of stream.value?.getTracks() ?? []) connection.addTrack(track, stream.value!);
    await connection.setRemoteDescription({ type: 'offer', sdp });
    await connection.setLocalDescription();
    while (connection.iceGatheringState !== 'complete') {
      await new Promise(resolve =>
        connection.addEventListener('icegatheringstatechange', resolve, { once: true }),
      );
    }
    const body = JSON.stringify({ studentId, sdp: connection.localDescription!.sdp });
    await fetch(deskAddress, { method: 'POST', body });
    // The connection of a student who has left meanwhile doesn't fail: it stays "new".
    setTimeout(() => connection.connectionState === 'new' && disconnect(studentId), CONNECT_LIMIT_MS);
  }

  watch([() => stream.value, getRoomId], () => {
    events?.close();
    events = undefined;
    for (const studentId of connections.keys()) disconnect(studentId);
    if (!stream.value || !getRoomId()) return;
    const deskAddress = `/live/${getRoomId()}/desk`;
    events = new EventSource(deskAddress);
    const listen = <K extends keyof DeskEvents>(name: K, listener: (data: DeskEvents[K]) => unknown) =>
      events?.addEventListener(name, ({ data }) => listener(JSON.parse(data)));
    events.onopen = () => onChange({ ...onAir });
    listen('offer', offer => answerOffer(offer, deskAddress));
    listen('leave', ({ studentId }) => disconnect(studentId));
    listen('replaced', () => close('另一个页面打开了摄像头，这里就关上了。'));
  });
  return { stream, onAir, fault, watcherCount, open, close: () => close(), toggle };
}

/**
 * The camera for one picture. The classroom page shows the student's own video, so it is asked to lend the camera
 * before each attempt, and gets it back at the end.
 */
import { ref } from 'vue';
import { RoomLogger } from '../../room/kernel/logger';
import { HybridActionName } from '../../room/vocabulary/hybrid-actions';
import type { createClassroomRequests } from './classroom-requests';
import type { useTimers } from './overlay';
import { host } from './room';

export const CAPTURE_SIZE = { width: 484, height: 272 } as const;
const CONSTRAINTS = { audio: false, video: { ...CAPTURE_SIZE, facingMode: 'user' } } as const;
const MAX_ATTEMPTS = 4;
const LENDING_TIME_MS = 1000;
/** The classroom page has this long to lend the camera, and then the camera has as long to start. */
const CAMERA_LIMIT_MS = 15_000;
const LOG_PREFIX = '[common-ui] [CameraUpload]';
const log = (...values: unknown[]) => RoomLogger.info('pages', ...values);

export function useCamera(
  { request }: Pick<ReturnType<typeof createClassroomRequests>, 'request'>,
  { after, clear }: ReturnType<typeof useTimers>,
  giveUp: () => void,
) {
  /** The classroom has lent the camera. */
  const isCameraLent = ref(false);
  const stream = ref<MediaStream>();
  let failureCount = 0;
  let isReleased = false;

  function requestCamera(): void {
    clear();
    after(CAMERA_LIMIT_MS, giveUp);
    let isAnswered = false;
    request(HybridActionName.CameraOccupy, { isOccupy: true }, () => {
      // An older classroom page sends each answer to all overlays, so this may run more than once.
      if (isAnswered) return;
      isAnswered = true;
      clear();
      isCameraLent.value = true;
      after(LENDING_TIME_MS, openCamera);
    });
  }

  async function openCamera(): Promise<void> {
    after(CAMERA_LIMIT_MS, giveUp);
    try {
      if (!navigator.mediaDevices?.getUserMedia) {
        log(`${LOG_PREFIX} 摄像头异常, mediaDevices 没有 getUserMedia 方法`);
        throw new Error('This page has no cameras');
      }
      const newStream = await navigator.mediaDevices.getUserMedia(CONSTRAINTS);
      if (isReleased) stopTracks(newStream);
      else if (newStream.getVideoTracks().length === 0) throw new Error('没有摄像头');
      else {
        clear();
        stream.value = newStream;
        log(`${LOG_PREFIX} 开启摄像头完成！开始拍照`);
      }
    } catch (error) {
      if (isReleased) return;
      log(`${LOG_PREFIX} 开启摄像头失败, 错误为 `, String(error), `进行重试，目前重试次数 ${failureCount}`);
      if (++failureCount < MAX_ATTEMPTS) requestCamera();
      else giveUp();
    }
  }

  /** Also runs if the student closes the overlay before the camera has started. */
  function releaseCamera(): void {
    if (isReleased) return;
    host.invokeEmitOn.emit(HybridActionName.CameraRelease, {
      isOccupy: false,
      useSupportEmitOnCbk: true,
    });
    if (stream.value) log(`${LOG_PREFIX} 摄像头关闭成功，进行归还 `);
    stopCamera();
  }

  /** The same without a word to the classroom page. */
  function stopCamera(): void {
    isReleased = true;
    if (stream.value) stopTracks(stream.value);
  }

  return { isCameraLent, stream, requestCamera, releaseCamera, stopCamera };
}

function stopTracks(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
}

/** Compares a live teacher in class with the same teacher in a bare browser. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { startStandIn } from '../scripts/stand-in';
import { liveTeacherOf } from '../service/peers/live';
import { startPlainBrowser } from '../test/support/plain-browser';
import { openClient } from './client';
import { findClassRoom, openLesson } from './lesson';
import { median } from './measuring';

/** How many times as long as in the bare browser. */
export const LIMITS = { first: 1.3, delay: 1.1 };

/** Each round has new connections, and so new jitter buffers, whose delay varies. */
const ROUND_COUNT = 7;
/** In each round. The time until the first picture varies, because most of it is spent by the teacher's browser. */
const OPENING_COUNT = 3;
const SETTLING_MS = 3000;
const WATCH_MS = 5000;

const CURRENT_TIME_CODE = 'Math.round(performance.timeOrigin + performance.now())';

/** The teacher's camera shows the last 16 bits of the time in milliseconds, as black and white blocks. */
const CAMERA_SCRIPT = `(async () => {
  const canvas = Object.assign(document.createElement('canvas'), { width: 640, height: 480 });
  const context = canvas.getContext('2d');
  setInterval(() => {
    const time = ${CURRENT_TIME_CODE};
    for (let bit = 0; bit < 16; bit++) {
      context.fillStyle = time >> bit & 1 ? '#fff' : '#000';
      context.fillRect(bit % 4 * 160, (bit >> 2) * 120, 160, 120);
    }
  }, 1000 / 30);
  const [voice] = (await navigator.mediaDevices.getUserMedia({ audio: true })).getTracks();
  navigator.mediaDevices.getUserMedia = async () => new MediaStream([...canvas.captureStream().getTracks(), voice]);
  while (!document.querySelector('.open')) await new Promise(resolve => setTimeout(resolve, 50));
})()`;

/** For both students' pages, which have to define `video`, `play` and `stop`. */
const STUDENT_SCRIPT = `
globalThis.measureFirstPicture = async () => {
  stop();
  const startTime = performance.now();
  play();
  await new Promise(resolve => video.requestVideoFrameCallback(resolve));
  return performance.now() - startTime;
};
globalThis.measureDelays = () => new Promise(resolve => {
  const endTime = performance.now() + ${WATCH_MS};
  const delays = [];
  const context = new OffscreenCanvas(4, 4).getContext('2d', { willReadFrequently: true });
  const measureFrame = () => {
    context.drawImage(video, 0, 0, 4, 4);
    const { data } = context.getImageData(0, 0, 4, 4);
    let time = 0;
    for (let bit = 0; bit < 16; bit++) time |= (data[4 * bit] > 127) << bit;
    delays.push(${CURRENT_TIME_CODE} - time & 0xffff);
    if (performance.now() < endTime) video.requestVideoFrameCallback(measureFrame);
    else resolve(delays);
  };
  video.requestVideoFrameCallback(measureFrame);
});`;

const createClassScript = (address: string) => `{
  const live = new EV2Client.QELPLAYER.QelLiveClient();
  globalThis.video = document.querySelector('.live video');
  globalThis.play = () => live.pullAndPlay(1, { cdn_url: '${address}' });
  globalThis.stop = () => live.stop(1);
}${STUDENT_SCRIPT}`;

const createBareBrowserScript = (address: string, token: string) => `{
  let peer, sessionAddress;
  globalThis.video = Object.assign(document.createElement('video'), { autoplay: true });
  document.body.append(video);
  globalThis.play = async () => {
    peer = new RTCPeerConnection();
    peer.ontrack = ({ streams }) => { video.srcObject = streams[0]; };
    for (const kind of ['audio', 'video']) peer.addTransceiver(kind, { direction: 'recvonly' });
    await peer.setLocalDescription();
    const headers = { authorization: 'Bearer ${token}' };
    const answer = await fetch('${address}', { method: 'POST', headers, body: peer.localDescription.sdp });
    sessionAddress = answer.headers.get('location');
    await peer.setRemoteDescription({ type: 'answer', sdp: await answer.text() });
  };
  globalThis.stop = () => {
    peer?.close();
    if (sessionAddress) fetch(sessionAddress, { method: 'DELETE' });
    video.srcObject = null;
  };
}${STUDENT_SCRIPT}`;

/** Milliseconds until the first picture, and from the teacher's camera to the student's eye. */
export async function measureLive() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-live-'));
  const service = await startStandIn(join(folder, 'runtime.json'));
  const client = openClient(folder);
  try {
    await openLesson(client);
    const { id } = await client.findPage('/student/mix-room-live/room');
    const deviceSwitches = ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream'];
    await using teacherBrowser = await startPlainBrowser(...deviceSwitches);
    const teacherPage = await teacherBrowser.open(`${service.origin}/teacher/`);
    await teacherPage.run(CAMERA_SCRIPT);
    await teacherPage.click('.open');
    await client.until(id, `document.querySelector('.live.seen') !== null`);

    const { address, token } = liveTeacherOf(await findClassRoom(client));
    await using studentBrowser = await startPlainBrowser('--autoplay-policy=no-user-gesture-required');
    const studentPage = await studentBrowser.open(`${service.origin}/packages/empty`);
    await studentPage.run(createBareBrowserScript(address, token));
    await client.run(id, createClassScript(address));
    const students = [(code: string) => client.run(id, code), (code: string) => studentPage.run(code)].map(
      run => ({
        run,
        firstTimes: [] as number[],
        delays: [] as number[],
      }),
    );
    for (let round = 0; round < ROUND_COUNT; round++) {
      for (let opening = 0; opening < OPENING_COUNT; opening++)
        for (const { run, firstTimes } of students)
          firstTimes.push((await run('measureFirstPicture()')) as number);
      await delay(SETTLING_MS);
      // Both watch at the same time, because a busy moment of the computer delays the camera, too.
      await Promise.all(
        students.map(async ({ run, delays }) => delays.push(...((await run('measureDelays()')) as number[]))),
      );
    }
    const [inClient, inBrowser] = students.map(({ firstTimes, delays }) => ({
      first: median(firstTimes),
      delay: median(delays),
    }));
    return { inClient: inClient!, inBrowser: inBrowser! };
  } finally {
    await client.quit();
    await service.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  }
}

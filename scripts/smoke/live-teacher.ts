/** A teacher opens the camera while the student is in class. The teacher's desk is a page in a browser of its own. */
import { startPlainBrowser } from '../../test/support/plain-browser';
import type { Context } from './context';
import { findClass } from './signals';

/** The browser's fake camera shows a clock, and its fake microphone beeps every second. It doesn't ask for permission. */
const BROWSER_SWITCHES = [
  '--use-fake-device-for-media-stream',
  '--use-fake-ui-for-media-stream',
  '--ignore-certificate-errors',
  '--window-size=1400,900',
];

const IS_SEEN_CODE = `document.querySelector('.live.seen') !== null`;
const PICTURE_PIXELS_CODE = `(() => {
  const canvas = new OffscreenCanvas(16, 12).getContext('2d');
  canvas.drawImage(document.querySelector('.live video'), 0, 0, 16, 12);
  return canvas.getImageData(0, 0, 16, 12).data.join();
})()`;
const LISTEN_SCRIPT = `(() => {
  const context = new AudioContext();
  globalThis.meter = new AnalyserNode(context, { fftSize: 32768 });
  context.createMediaStreamSource(document.querySelector('.live video').srcObject).connect(meter);
})()`;
const IS_HEARD_CODE = `(() => {
  const wave = new Float32Array(meter.fftSize);
  meter.getFloatTimeDomainData(wave);
  return wave.some(value => Math.abs(value) > 0.01);
})()`;

/** The teacher also closes the desk's page, and comes back. */
export async function watchTeacher(context: Context) {
  const { client, photograph, service } = context;
  const { id } = await findClass(context);
  await using browser = await startPlainBrowser(...BROWSER_SWITCHES);

  async function openCamera() {
    const deskPage = await browser.open(`${service.origin}/teacher/`);
    await deskPage.run(`new Promise(done => {
      const check = () => document.querySelector('.open') ? done() : setTimeout(check, 50);
      check();
    })`);
    const startTime = performance.now();
    await deskPage.click('.open');
    await client.until(id, IS_SEEN_CODE);
    const delayMs = Math.round(performance.now() - startTime);
    const firstPicture = await client.run(id, PICTURE_PIXELS_CODE);
    await client.until(id, `${PICTURE_PIXELS_CODE} !== '${firstPicture}'`);
    await client.run(id, LISTEN_SCRIPT);
    await client.until(id, IS_HEARD_CODE);
    return { deskPage, delayMs };
  }

  const firstOpening = await openCamera();
  await photograph('live-teacher');
  await photograph('teachers-desk', firstOpening.deskPage);
  await firstOpening.deskPage.close();
  await client.until(id, `!(${IS_SEEN_CODE})`);
  const secondOpening = await openCamera();
  return `seen after ${firstOpening.delayMs} ms, and again after ${secondOpening.delayMs} ms`;
}

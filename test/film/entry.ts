/** The functions that the tests call in their page. */

import { createNaClModule } from '../../pages/playback/plug-ins/plug-in';
import { PpapiRecordPlayer } from '../../pages/playback/recorded-player';
import { createYuvRenderer } from '../../pages/room/renderer/yuv-renderer';
import { PlayerEngine } from '../../src/bridge/page/media/player-engine';

const EVENTS = ['onPrepared', 'onFirstVideo', 'onSeekCompleted', 'onSkipped', 'onCompleted', 'onError'];

function slowNextRead(): void {
  const originalFetch = globalThis.fetch;
  globalThis.fetch = async (...request) => {
    globalThis.fetch = originalFetch;
    await new Promise(resolve => setTimeout(resolve, 1200));
    return originalFetch(...request);
  };
}

/**
 * Plays from a second on until the film ends or fails. Returns the events of the player, with the seconds. `early` is a
 * second at which the film is opened, or to which the student goes before the browser knows the film, or at which the page
 * starts it again while a slow disk still gives its playlist.
 */
function playToEnd(
  playlistPath: string,
  startSecond: number,
  early: { start?: number; seek?: number; again?: number } = {},
): Promise<string[]> {
  const player = new PlayerEngine();
  const events: string[] = [];
  return new Promise(resolve => {
    for (const eventName of EVENTS) {
      player.on(eventName, (...values) => {
        const seconds = values.filter(value => Number(value) >= 0).join('-');
        events.push(
          [eventName, eventName === 'onCompleted' ? player.getCurrentPosition() : seconds].join(' ').trim(),
        );
        if (eventName === 'onFirstVideo') player.seekTo(1, startSecond);
        if (eventName === 'onCompleted' || eventName === 'onError') resolve(events);
      });
    }
    const { start = 0, seek, again } = early;
    const play = (start_pos: number) =>
      player.pullAndPlay(1, { cdn_url: playlistPath, start_pos, current_pos_interval: 1000 });
    const opening = play(start);
    if (seek) void opening.then(() => player.seekTo(1, seek));
    if (again) {
      slowNextRead();
      void play(again);
    }
    player.setPlaySpeed(1, 4);
  });
}

const { copyTo } = VideoFrame.prototype;

/** Gives a frame as the graphics card decodes it: its colours share a plane. */
async function copyMixed(this: VideoFrame, target: Uint8Array<ArrayBuffer>): Promise<PlaneLayout[]> {
  const layout = await copyTo.call(this, target);
  const colours = target.slice((target.length * 2) / 3);
  const half = colours.length / 2;
  const mixed = colours.map((_, index) => colours[(index >> 1) + (index & 1 ? half : 0)]!);
  target.set(mixed, target.length - mixed.length);
  return layout;
}

/** Plays a film in two places at once, and returns the colour in the middle of each. */
async function drawInTwoPlaces(playlistPath: string, format: VideoPixelFormat): Promise<number[][]> {
  Object.defineProperty(VideoFrame.prototype, 'format', { value: format, configurable: true });
  VideoFrame.prototype.copyTo = format === 'NV12' ? (copyMixed as typeof copyTo) : copyTo;
  const renderers = ['0,0,960,720', '960,0,320,240'].map(scissor => {
    const canvas = document.body.appendChild(document.createElement('canvas'));
    const drawingOptions = { width: 80, height: 60, preserveDrawingBuffer: true };
    return createYuvRenderer({ $canvas: canvas, scissor: scissor.split(','), ...drawingOptions });
  });
  const player = new PlayerEngine({ renderpool: renderers });
  const whenShown = new Promise(resolve => player.on('onSeekCompleted', resolve));
  player.on('onFirstVideo', () => player.seekTo(1, 20));
  await player.pullAndPlay(1, { cdn_url: playlistPath, start_pos: 0, current_pos_interval: 1000 });
  await whenShown;
  // The graphics card loses all it had, as when a computer wakes up.
  for (const { gl } of renderers) {
    const card = gl.getExtension('WEBGL_lose_context')!;
    card.loseContext();
    setTimeout(() => card.restoreContext(), 100);
  }
  await new Promise(resolve => setTimeout(resolve, 1000));
  player.pause();
  return renderers.map(({ $canvas }) => {
    const copy = new OffscreenCanvas(80, 60).getContext('2d')!;
    copy.drawImage($canvas, 0, 0);
    return [...copy.getImageData(40, 30, 1, 1).data.slice(0, 3)];
  });
}

/**
 * Goes to a lesson's last seconds on a slow disk, in the older player with a place for the teacher. Returns the events that
 * it sends. Positions are only among them if they are wrong.
 */
function playInOlderPage(playlistPath: string): Promise<string[]> {
  slowNextRead();
  const places = [960, 320].map(width => {
    const place = document.body.appendChild(document.createElement('div'));
    Object.assign(place.style, { position: 'fixed', top: 0, left: width === 320 ? '120px' : 0 });
    Object.assign(place.style, { width: `${width / 8}px`, height: '60px', background: 'white' });
    return place;
  });
  const received: string[] = [];
  return new Promise(resolve => {
    const player = new PpapiRecordPlayer({
      embed: createNaClModule,
      host: { invokeMethod() {} },
      heartbeat: { send: () => received.push('watching'), stop: () => received.push('not watching') },
      screenConfig: { screenSwitch: 1 },
    });
    const events = {
      playStart: () => received.push('start'),
      getMaxDulation: (seconds: number) => received.push(`length ${seconds}`),
      abnormalHandler: ({ code }: { code?: number }) => received.push(`code ${code}`),
      timeUpdate: (second: number) => second < 77 && received.push(`at ${second}`),
      playStop: () => resolve(received),
    };
    player.createPlayer({ type: 'tss', streamEl: places[0], headEl: places[1], events });
    player.reStart({ url: playlistPath, pos: 20, urlList: '[]' });
    player.seek(77);
  });
}

Object.assign(globalThis, { playInOlderPage, playToEnd, drawInTwoPlaces });

/** The script of a view beside the window's own page. The view does what that page asks of it over the event bus. */
import { JSBridage } from '../../../sdk/page-bridge';
import type { EV2Client } from '../../../src/bridge/page/api';
import { toFileUrl } from '../../../src/bridge/page/media/playlist';
import type { ViewMedia } from '../../../src/bridge/page/media/view-media';
import { createVideoUrl } from './media';

const client = JSBridage.apiV2 as EV2Client & ViewMedia;
const received: { log?: object; notice?: unknown } = {};

const tasks = {
  double: (value: number) => value * 2,
  /** A plug-in action that the view "room" carries out. */
  callPlugin: (params: object) =>
    new Promise(resolve => client.invokeMethod.callH5PluginAction('repeat', params, resolve)),
  writeLog(record: object): void {
    (client.invokeMethod as unknown as { liveNlog(record: object): void }).liveNlog(record);
  },
  waitForLog: async (_: undefined) => {
    while (!received.log) await new Promise(resolve => setTimeout(resolve, 50));
    return received.log;
  },
  getNotice: (_: undefined) => received.notice,
  /**
   * For microphones, loudspeakers and cameras: whether there are any, and all of them have names. Fails if the volume
   * meter can't be loaded.
   */
  async checkDevices(_: undefined) {
    const { MediaDevices: devices } = client;
    await devices.initSDK();
    await new AudioContext().audioWorklet.addModule(toFileUrl(devices.getProcessorFile()));
    const deviceLists = [
      await devices.getMicList(),
      await devices.getSpkList(),
      await devices.getCameraList(),
    ];
    return deviceLists.map(list => list.length > 0 && list.every(({ deviceName }) => deviceName !== ''));
  },
  /** Plays a short recording. Returns the player's events, from the first picture to the end. */
  async play(_: undefined) {
    const player = new client.QELPLAYER.QelMediaPlayer();
    const events: string[] = [];
    const whenEnded = new Promise(resolve => {
      for (const name of ['onPrepared', 'onFirstVideo', 'onError', 'onCompleted']) {
        player.on(name, () => {
          events.push(name);
          if (name === 'onCompleted' || name === 'onError') resolve(events);
        });
      }
    });
    await player.setupPlayerSdk('8106', '21', 'student');
    await player.prepareAndPlay(player.distributePlayer(), await createVideoUrl());
    return whenEnded;
  },
  /** All live clients that a page constructs are the same object. */
  async goLive(_: undefined) {
    const { QelLiveClient } = client.QELPLAYER;
    const [first, second] = [new QelLiveClient(), new QelLiveClient()];
    return { isOne: first === second, answer: await first.initClient('student', 'token') };
  },
  getModelPaths: (_: undefined) => client.AILib.getMd5Paths(),
};
export type ViewTasks = typeof tasks;

Object.assign(globalThis, {
  h5PluginAction: (_action: string, params: object, callback: (result: object) => void) => callback(params),
  CALLBACK_NATIVE: (notice: unknown) => {
    received.notice = notice;
  },
});
client.invokeEmitOn.on('liveNlog', record => {
  received.log = record;
});
client.invokeEmitOn.on('ready', ({ __callback__ }) => __callback__({}));
client.invokeEmitOn.on('ask', async ({ name, value, __callback__ }) => {
  const task = tasks[name as keyof ViewTasks] as (value: unknown) => unknown;
  __callback__({ answer: await task(value) });
});
document.body.append(`视图 ${client.__containerId__}`);

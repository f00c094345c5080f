/** The script of a view beside the window's own page. The view does what that page asks of it over the event bus. */
import { JSBridage } from '../../../sdk/page-bridge';
import type { EV2Client } from '../../../src/bridge/page/api';
import type { ViewMedia } from '../../../src/bridge/page/media/view-media';
import { recordPicture } from './media';

const client = JSBridage.apiV2 as EV2Client & ViewMedia;
const received: { log?: object; notice?: unknown } = {};

const tasks = {
  double: (value: number) => value * 2,
  /** A plug-in action that the view "room" carries out. */
  plugin: (params: object) =>
    new Promise(resolve => client.invokeMethod.callH5PluginAction('repeat', params, resolve)),
  log(record: object): void {
    (client.invokeMethod as unknown as { liveNlog(record: object): void }).liveNlog(record);
  },
  logged: async (_: undefined) => {
    while (!received.log) await new Promise(resolve => setTimeout(resolve, 50));
    return received.log;
  },
  noticed: (_: undefined) => received.notice,
  /** For microphones, loudspeakers and cameras: whether there are any, and all of them have names. */
  async devices(_: undefined) {
    const { MediaDevices: devices } = client;
    await devices.initSDK();
    const lists = [await devices.getMicList(), await devices.getSpkList(), await devices.getCameraList()];
    return lists.map(list => list.length > 0 && list.every(({ deviceName }) => deviceName !== ''));
  },
  /** Plays a short recording. Returns the player's events, from the first picture to the end. */
  async play(_: undefined) {
    const player = new client.QELPLAYER.QelMediaPlayer();
    const events: string[] = [];
    const ended = new Promise(resolve => {
      for (const name of ['onPrepared', 'onFirstVideo', 'onError', 'onCompleted']) {
        player.on(name, () => {
          events.push(name);
          if (name === 'onCompleted' || name === 'onError') resolve(events);
        });
      }
    });
    await player.setupPlayerSdk('8106', '21', 'student');
    await player.prepareAndPlay(player.distributePlayer(), await recordPicture());
    return ended;
  },
  /** However often a page constructs the live client, there is one. */
  async goLive(_: undefined) {
    const { QelLiveClient } = client.QELPLAYER;
    const [first, second] = [new QelLiveClient(), new QelLiveClient()];
    return { isOne: first === second, answer: await first.initClient('student', 'token') };
  },
  model: (_: undefined) => client.AILib.getMd5Paths(),
};
export type RoomView = typeof tasks;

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
  const task = tasks[name as keyof RoomView] as (value: unknown) => unknown;
  __callback__({ answer: await task(value) });
});
document.body.append(`视图 ${client.__containerId__}`);

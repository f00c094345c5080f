/** The page as a view of the window: it does what the window's own page asks of it over the event bus. */
import type { EV2Client } from '../../../src/bridge/page/room/ev2-client';

const { EV2Client: client } = globalThis as unknown as { EV2Client: EV2Client };
const heard: { log?: object; notice?: unknown } = {};

const tasks = {
  double: (value: number) => value * 2,
  /** A plug-in action that the view "room" carries out. */
  plugin: (params: object) =>
    new Promise(resolve => client.invokeMethod.callH5PluginAction('repeat', params, resolve)),
  log(record: object): void {
    (client.invokeMethod as unknown as { liveNlog(record: object): void }).liveNlog(record);
  },
  logged: async (_: undefined) => {
    while (!heard.log) await new Promise(resolve => setTimeout(resolve, 50));
    return heard.log;
  },
  noticed: (_: undefined) => heard.notice,
};
export type RoomView = typeof tasks;

Object.assign(globalThis, {
  h5PluginAction: (_action: string, params: object, done: (result: object) => void) => done(params),
  CALLBACK_NATIVE: (notice: unknown) => {
    heard.notice = notice;
  },
});
client.invokeEmitOn.on('liveNlog', record => {
  heard.log = record;
});
client.invokeEmitOn.on('ready', ({ __callback__ }) => __callback__({}));
client.invokeEmitOn.on('ask', async ({ name, value, __callback__ }) => {
  const task = tasks[name as keyof RoomView] as (value: unknown) => unknown;
  __callback__({ answer: await task(value) });
});
document.body.append(`视图 ${client.__containerId__}`);

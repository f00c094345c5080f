/** Everything that the pages of a classroom can ask, served while a class is open. */
import { PageApiLog } from '../../../base/log/logger';
import type { MainWindow } from '../../../classroom';
import { actionReport } from '../../../monitoring/reports/reports';
import { type Handlers, serve } from '../../../network/serve-channels';
import { messages } from '../../../shell';
import type { MessageEvent, Messages, Unsubscribe } from '../../../shell/types';
import type { Channels } from '../../../vocabulary/contracts/channel';
import { namedRequests, roomMessages, roomRequests } from '../../../vocabulary/contracts/second-generation';
import { tableOf } from '../../../vocabulary/table';
import { proxyForm, proxyRequest } from '../requests-for-pages';
import { classHandlers } from './class-requests';
import { fileHandlers } from './file-requests';
import { monitorChannel, namedHandlers, systemChannel } from './named-channels';
import { overlayHandlers } from './overlay-requests';
import { RoomCall, type RoomHandlers } from './room-call';
import { streamHandlers } from './streams';
import { systemHandlers } from './system-requests';
import { viewHandlers } from './view-requests';
import { windowHandlers } from './window-requests';

const requestHandlers: RoomHandlers<typeof roomRequests> = {
  ...windowHandlers,
  ...systemHandlers,
  ...fileHandlers,
  EV2HttpRequest: ({ event, channel }, form) => proxyForm(event, channel, form),
  EV2CoreHttpRequest: ({ event }, request) => proxyRequest(event, request),
  ...classHandlers,
  ...viewHandlers,
  ...overlayHandlers,
};

export class V2ActionManager {
  private mainWindow: MainWindow | null = null;
  private unsubscribes: Unsubscribe[] = [];

  constructor(private readonly registry: Messages = messages) {}

  /** Serves all tables of channels. If one table can't be served, the others still are, so that the class can go on. */
  _bootstrap(): void {
    PageApiLog.info('V2ActionManager _bootstrap');
    if (this.unsubscribes.length > 0) return;
    const { registry } = this;
    const serveFunctions = [
      () => serve(registry, roomRequests, this.toChannelHandlers(requestHandlers)),
      () => serve(registry, roomMessages, this.toChannelHandlers(streamHandlers)),
      () => serve(registry, namedRequests, this.toChannelHandlers(namedHandlers)),
    ];
    for (const serveTable of serveFunctions) {
      try {
        this.unsubscribes.push(serveTable());
      } catch (error) {
        PageApiLog.error('V2ActionManager init error', error);
      }
    }
  }

  /** Sets the window for all calls from now on. It changes when the class moves on to another room. */
  _setMainWindow(mainWindow: MainWindow): void {
    // In a switch of classes, `_destroy` comes too late to end what the former class has added.
    if (this.mainWindow) restoreNamedChannels();
    this.mainWindow = mainWindow;
  }

  /** Stops serving, unless the channels serve another room by now. */
  _destroy(room = this.mainWindow): void {
    if (room !== this.mainWindow) return;
    PageApiLog.info('V2ActionManager-_destroy');
    for (const unsubscribe of this.unsubscribes) unsubscribe();
    this.unsubscribes = [];
    restoreNamedChannels();
    this.mainWindow = null;
  }

  private toChannelHandlers<Table extends Channels>(handlers: RoomHandlers<Table>): Handlers<Table> {
    type AnyHandler = (call: RoomCall, ...args: unknown[]) => unknown;
    return tableOf(Object.keys(handlers), channel => (event: MessageEvent, ...args: unknown[]) => {
      actionReport.mark('v2_send', channel);
      const handler = handlers[channel] as AnyHandler;
      return handler(new RoomCall(channel, event, this.mainWindow), ...args);
    }) as unknown as Handlers<Table>;
  }
}

function restoreNamedChannels(): void {
  for (const channel of [systemChannel, monitorChannel]) channel.restore();
}

export const v2ActionManager = new V2ActionManager();

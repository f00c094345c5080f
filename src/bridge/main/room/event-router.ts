/** Routes events in a classroom window: from one of its pages to the client, to the window's own page, or to views. */
import { IPCManagerLog } from '../../../base/log/logger';
import { messageOf } from '../../../base/tools/failures';
import type { MainWindow } from '../../../classroom';
import type { Page } from '../../../shell/types';
import { ContainerFlag, channelOfPageEvent, TargetName, TargetType } from '../../../vocabulary';
import type { EmitExtInfo, RoomEmitEnvelope } from '../../../vocabulary/contracts/second-generation';

type Route = 'main' | 'all' | 'window' | 'views';

/** Chooses where an event goes. Undefined for a target that can't exist. */
export function routeOf(options: RoomEmitEnvelope['options']): Route | undefined {
  const { targetType, targetName, targetId, _sourceContainer } = options;
  if (targetType === TargetType.MAINPROCESS || targetName === TargetName.MAINPROCESS) return 'main';
  const hasTarget = Boolean(targetName || targetType || targetId);
  if (!hasTarget) return _sourceContainer === ContainerFlag.BW ? 'window' : 'all';
  if (targetType === TargetType.BW || targetName === TargetName.PARENT) return 'window';
  return targetName || targetType === TargetType.BV || targetId ? 'views' : undefined;
}

/** Hands an event on. Its sender is the page that it came from, whatever the event says. */
export async function v2HybridEventBus(
  room: MainWindow,
  { id: sourceID, kind }: Pick<Page, 'id' | 'kind'>,
  { eventName, data, options: claimedOptions }: RoomEmitEnvelope,
): Promise<void> {
  const sourceContainer = kind === 'window' ? ContainerFlag.BW : ContainerFlag.BV;
  const options = { ...claimedOptions, _sourceContainer: sourceContainer };
  const extInfo: EmitExtInfo = { sourceContainer, sourceID, _callback: claimedOptions._callback };
  const channel = channelOfPageEvent(eventName);
  const sendToViews = (target?: object) =>
    room.browserViewManager?.send2BrowserViewMessage(channel, data, extInfo, target);
  const sendToWindow = () => room.send2BWRenderProcess(channel, data, extInfo);

  switch (routeOf(options)) {
    case 'main':
      return room.send2MainProcess(eventName, data, extInfo);
    case 'window':
      IPCManagerLog.debug('发送给BW消息', JSON.stringify({ eventName, data }));
      return sendToWindow();
    case 'views':
      // 'ROOM' is an older name of the view 'room'.
      return sendToViews({
        ...options,
        targetName: options.targetName === 'ROOM' ? 'room' : options.targetName,
      });
    case 'all': {
      // Doesn't wait for the views: the sender's next event would reach the window's page before this one.
      const sending = sendToViews();
      try {
        sendToWindow();
      } catch (error) {
        IPCManagerLog.error('发送给所有消息 error:', messageOf(error), data);
      }
      return sending;
    }
  }
}

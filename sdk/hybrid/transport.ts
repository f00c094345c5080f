import { isMobile, UNKNOWN_PRODUCT } from '../native/device';
import { createFrameTransport } from '../native/frame-transport';
import { isLocalOrigin } from '../native/page';
import { sendToParent } from '../native/parent-relay';
import { type Handler, HybridStatus, readArguments, type Transport } from '../native/reply';
import { production } from './environment';

export const reportMissingApp = () => console.error('hybrid is undefined');

/** Sends an action to the app around the page by its name. Undefined in a plain browser. */
export const hybrid: Transport | undefined = chooseTransport();

function chooseTransport(): Transport | undefined {
  if (isLocalOrigin) console.log('本地环境，createHybrid');
  else if (!isMobile) return production === UNKNOWN_PRODUCT ? undefined : relay;
  return createFrameTransport({ nameReply: (_action, id, count) => `__cb__${id}__${count}` });
}

function relay(...[action, ...otherArguments]: Parameters<Transport>): void {
  if (!sendToParent(action, ...readArguments(...otherArguments))) reportMissingApp();
}

/**
 * Makes one handler of two: `notFound` gets the reply if the app doesn't know the action, `success` any other.
 * Undefined if neither is a function; then no reply is asked for.
 */
export function createHybridCallback(success?: Handler, notFound?: Handler): Handler | undefined {
  if (typeof success !== 'function' && typeof notFound !== 'function') return undefined;
  return reply => {
    const handler = reply?.code === HybridStatus.NOT_FOUND ? notFound : success;
    if (typeof handler === 'function') handler(reply);
  };
}

/** Writes a record to the client's log. Records that the service needs at once are sent by `beacon`. */
import { createNaClModule, type PlugInElement } from './plug-ins/plug-in';

interface LogRecord {
  pid?: string;
  event?: string;
  data?: object;
}

let logger: PlugInElement | undefined;

function embedLogger(): PlugInElement {
  const element = createNaClModule({ kind: 'log' });
  element.postMessage(
    JSON.stringify({ method: 'setUid', parameters: { uid: localStorage.getItem('qel_uid') } }),
  );
  return element;
}

export function writeClientLog({ pid = '', event = '', data = {} }: LogRecord): void {
  logger ??= embedLogger();
  const t = Date.now();
  const logId = `${t}${1 + Math.floor(Math.random() * 100)}`;
  logger.postMessage(JSON.stringify({ method: 'log', parameters: { logId, pid, event, t, data } }));
}

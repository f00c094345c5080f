import { endpoints } from '../config';
import type { IdcConfig } from './protocol';

const isAddress = (text: string) => text.startsWith('http');

/** The HTTP origin of a data centre's servers. */
export function getScsOrigin({ scsPathDomain, noteUrl, idcTag }: IdcConfig): string {
  if (scsPathDomain) return isAddress(scsPathDomain) ? scsPathDomain : `https://${scsPathDomain}`;
  if (noteUrl) return new URL(noteUrl).origin;
  return `https://${String(idcTag).includes('ALI') ? endpoints.longConnectionAli : endpoints.longConnectionTx}`;
}

export interface ServerAddresses {
  scsUrl: string;
  /** "" when there is none. */
  messageUrl: string;
  wsUrl: string;
  wssUrl: string;
}

/** Throws when the record has no `scsUrl`, which every connection needs. */
export function getWsUrl(idcConfig: IdcConfig, connSign: string): ServerAddresses {
  const { scsUrl, messageUrl, wsHost, wsPort, wssHost, wssPort } = idcConfig;
  if (!scsUrl) throw new Error('the data centre has no address for pulls');
  const origin = getScsOrigin(idcConfig);
  const toFullUrl = (path: string) => (isAddress(path) ? path : origin + path);
  const wssUrl = `wss://${wssHost}:${wssPort}/elive?secsign=${connSign}`;
  return {
    scsUrl: toFullUrl(scsUrl),
    messageUrl: messageUrl ? toFullUrl(messageUrl) : '',
    wsUrl: wsHost ? `ws://${wsHost}:${wsPort}/elive?secsign=${connSign}` : wssUrl,
    wssUrl,
  };
}

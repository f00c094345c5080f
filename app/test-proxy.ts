import { ProxyAgent, setGlobalDispatcher } from 'undici';

/** The main process's own requests, and those of every library over `fetch`, go through the proxy. */
export function proxyMainProcess(address: string): void {
  setGlobalDispatcher(new ProxyAgent(address));
}

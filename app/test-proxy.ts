import { ProxyAgent, setGlobalDispatcher } from 'undici';

/** The main process's own requests go through the proxy, and so do those of every library that uses `fetch`. */
export function proxyMainProcess(address: string): void {
  setGlobalDispatcher(new ProxyAgent(address));
}

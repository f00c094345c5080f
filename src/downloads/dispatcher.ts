import { Agent, type Dispatcher, ProxyAgent } from 'undici';

/**
 * The connections of a helper process. They go through the test proxy if a tester has turned it on: the main process then
 * sets `VELMORA_TEST_PROXY` to its address.
 */
export function createDispatcher(options?: Agent.Options): Dispatcher {
  const { VELMORA_TEST_PROXY: uri } = process.env;
  return uri ? new ProxyAgent({ ...options, uri }) : new Agent(options);
}

import http from 'node:http';
import https from 'node:https';
import { connect } from 'node:net';
import { connect as connectSecurely } from 'node:tls';
import { ProxyAgent, setGlobalDispatcher } from 'undici';

/**
 * Sends the main process's own requests through the proxy: those of `fetch`, and those of `node:http` and `node:https`,
 * whatever agent they are given.
 */
export function proxyMainProcess(address: string): void {
  setGlobalDispatcher(new ProxyAgent(address));

  const { hostname, port } = new URL(address);
  const openTunnel: http.Agent['createConnection'] = (options, callback) => {
    const target = `${options.host}:${options.port}`;
    const request = { host: hostname, port, method: 'CONNECT', path: target, headers: { host: target } };
    http
      .request({ ...request, createConnection: () => connect(Number(port), hostname) })
      .on('connect', ({ statusCode }, socket) => {
        callback?.(statusCode === 200 ? null : new Error(`the test proxy answers ${statusCode}`), socket);
      })
      .on('error', callback as (error: Error) => void)
      .end();
    return null;
  };
  http.Agent.prototype.createConnection = openTunnel;
  https.Agent.prototype.createConnection = (options, callback) =>
    openTunnel(options, (error, socket) =>
      callback?.(error, error ? socket : connectSecurely({ ...(options as object), socket })),
    );
}

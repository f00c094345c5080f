import http from 'node:http';
import https from 'node:https';
import { CDNRetry } from '../../base/log/logger';
import { timeout } from '../../config';

const agents = { http: new http.Agent({ keepAlive: true }), https: new https.Agent({ keepAlive: true }) };

/** Whether an address answers. Only the status counts, so the rest of a large file is never fetched. */
export async function checkDomain(url: string): Promise<boolean> {
  try {
    return await probe(url);
  } catch (error) {
    CDNRetry.error(`CDNRetry: 检查主域CDN失败: ${error}`);
    return false;
  }
}

/** Rejects when `url` is no valid address. */
function probe(url: string): Promise<boolean> {
  return new Promise(resolve => {
    const isSecure = /^https:/i.test(url);
    const request = (isSecure ? https : http).get(url, { agent: isSecure ? agents.https : agents.http });
    // The request's own `timeout` gives a host that is silent in the TLS handshake twice as long.
    const silenceTimer = setTimeout(() => request.destroy(new Error(`nothing for ${timeout} ms`)), timeout);
    request.on('socket', socket => {
      for (const step of ['lookup', 'connect', 'secureConnect'])
        socket.once(step, () => silenceTimer.refresh());
    });
    request.on('close', () => clearTimeout(silenceTimer));
    request.on('response', response => {
      const { statusCode = 0, statusMessage } = response;
      CDNRetry.info(`CDNRetry: URL: ${url} 状态码: ${statusCode}, 检查结果: ${statusMessage}`);
      resolve((statusCode >= 200 && statusCode < 300) || statusCode === 304);
      response.destroy();
    });
    request.on('error', error => {
      CDNRetry.error(`CDNRetry: URL: ${url}不可用, 原因: ${error.message}`);
      resolve(false);
    });
  });
}

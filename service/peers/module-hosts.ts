/**
 * Plays the hosts from which the client downloads: front-end modules with the service that lists them, and two hosts
 * with the same packages, either of which can be told to fail.
 */
import { Header } from 'tar';
import type { Peer, Service } from '../server';

export interface FrontModule {
  hash: string;
  priority: number;
  /** Contents by path. */
  files: Record<string, string>;
}

const PREFIX_PATH = '/static/fe';
const BACKUP_HOST = 'packages-backup';

export const moduleHosts = {
  modules: {
    lesson: {
      hash: 'first',
      priority: 1,
      files: { 'index.html': '<!doctype html><script src="js/lesson.js"></script>', 'js/lesson.js': '' },
    },
  } as Record<string, FrontModule>,
  /** Names of hosts ("main", "packages-backup") that answer 503 for every package. */
  failing: [] as string[],
};

let service: Service | undefined;

const hostOf = (name: string) => new URL(service!.originOf(name)).host;

export const peer: Peer = {
  name: 'module-hosts',
  routes: [
    {
      method: 'GET',
      path: '/lorq/list',
      answer: ({ origin }) => ({ body: { errNo: 0, data: createModuleList(origin) } }),
    },
    {
      method: 'GET',
      path: /^\/lorq\/package\/([^/]+)\/[^/]+\.tar$/,
      answer(_, match) {
        const name = match![1]!;
        const module = moduleHosts.modules[name];
        return module ? { body: createTar(name, module.files) } : { status: 404 };
      },
    },
    {
      // The modules as pages load them without a local copy.
      method: 'GET',
      path: new RegExp(`^${PREFIX_PATH}/([^/]+)/(.+)$`),
      answer(_, match) {
        const [, name = '', path = ''] = match!;
        const body = moduleHosts.modules[name]?.files[path];
        return body === undefined
          ? { status: 404 }
          : { body, headers: { 'content-type': contentTypeOf(path) } };
      },
    },
    {
      method: 'GET',
      path: '/dremconf/cloud/alternativedomain',
      answer: () => ({ body: { errNo: 0, data: listAlternativeDomains() } }),
    },
    {
      method: 'GET',
      path: /^\/packages\/(.+)$/,
      answer: ({ host }, match) =>
        moduleHosts.failing.includes(host) ? { status: 503 } : { body: `${match![1]} from ${host}` },
    },
  ],
  control(change) {
    Object.assign(moduleHosts, change);
  },
  async start(startedService) {
    service = startedService;
    await startedService.openHost(BACKUP_HOST);
    return () => {
      service = undefined;
    };
  },
};

function createModuleList(origin: string) {
  const modules = Object.entries(moduleHosts.modules).map(([name, { hash, priority, files }]) => [
    name,
    {
      name,
      host: origin,
      prefix_path: PREFIX_PATH,
      priority,
      routes: Object.fromEntries(
        Object.keys(files)
          .filter(path => path.endsWith('.html'))
          .map(path => [path, `/${path}`]),
      ),
      resources: { url: `${origin}/lorq/package/${name}/${hash}.tar`, hash },
    },
  ]);
  return { host: origin, prefix_path: PREFIX_PATH, modules: Object.fromEntries(modules) };
}

function listAlternativeDomains() {
  const expiryTime = Math.floor(Date.now() / 1000) + 86_400;
  return {
    alternativeDomainsExpireTime: expiryTime,
    alternativeDomains: { [hostOf('main')]: [{ [hostOf(BACKUP_HOST)]: 1 }] },
  };
}

/** An archive with one top folder named like the module. */
export function createTar(topFolder: string, files: Record<string, string>): Buffer {
  const entries = Object.entries(files).flatMap(([path, text]) => {
    const content = Buffer.from(text);
    const header = new Header({
      path: `${topFolder}/${path}`,
      size: content.length,
      mode: 0o644,
      type: 'File',
    });
    header.mtime = new Date();
    const headerBlock = Buffer.alloc(512);
    header.encode(headerBlock);
    return [headerBlock, content, Buffer.alloc((512 - (content.length % 512)) % 512)];
  });
  return Buffer.concat([...entries, Buffer.alloc(1024)]);
}

function contentTypeOf(path: string): string {
  const types: Record<string, string> = { html: 'text/html', js: 'text/javascript', css: 'text/css' };
  return `${types[path.split('.').at(-1)!] ?? 'text/plain'}; charset=utf-8`;
}

import { HttpLog } from '../../base/log/logger';
import type { ResourceType } from '../../shell/types';
import type { ModuleCachedInfo } from '../modules/local-load-manager';
import { isDocumentRequest } from './request-kinds';
import type { ChainRequest } from './url-steps';

/** What the step asks of the local module cache. */
export interface ModuleCache {
  getPrefixPath(): string;
  getModuleCachedInfo(url: string): ModuleCachedInfo;
  urlReplace(url: string): string;
}

const ASSET_TYPES: readonly ResourceType[] = ['stylesheet', 'script', 'image', 'other'];

/**
 * Sends assets of locally cached modules to the local package. Pages themselves come from the network; their assets
 * are taken from the disk once the page has been seen to be a cached one.
 */
export class LocalPackageStep {
  private readonly localUrls = new Map<string, string>();
  private readonly cachedPages = new Set<string>();
  private readonly cachedModules = new Set<string>();

  constructor(private readonly cache: ModuleCache) {}

  localStaticsMatch(url: string, request: ChainRequest): string | undefined {
    if (request.page && isDocumentRequest(request.resourceType)) this.recordPage(request.url);
    if (!this.isCandidate(url, request)) return undefined;
    const localUrl = this.localUrls.get(url) ?? this.cache.urlReplace(url);
    if (localUrl) this.localUrls.set(url, localUrl);
    else HttpLog.debug(`[requestInterceptor - 拦截Lorq资源请求] - [${url}]未命中缓存`);
    return localUrl || undefined;
  }

  private recordPage(url: string): void {
    const { module, page, moduleCached, pageCached } = this.cache.getModuleCachedInfo(url);
    HttpLog.debug('getModuleCachedInfo', module, page, moduleCached, pageCached);
    if (module && page) {
      updateNames(this.cachedPages, `${module}/${page}`, pageCached);
      HttpLog.info(`[拦截Lorq资源请求] _checkHostPageCached module=${module} ${page} ${pageCached}`);
    }
    if (module) updateNames(this.cachedModules, module, moduleCached);
  }

  private isCandidate(url: string, { resourceType, frame }: ChainRequest): boolean {
    const prefix = this.cache.getPrefixPath();
    if (!prefix || !ASSET_TYPES.includes(resourceType) || !url.includes(prefix)) return false;
    if (!frame?.url) {
      const isModuleCached = this.cachedModules.has(segmentsAfter(prefix, url)[0] ?? '');
      HttpLog.info(`urlMatch  isModuleCached=${isModuleCached}`, url);
      return isModuleCached;
    }
    // A worker's own script: browsers refuse one that was redirected to another origin.
    if (resourceType === 'other' && /\.m?js(\?|$)/.test(url)) return false;
    const [pageAddress = '', query] = frame.url.split('.html', 2);
    const [module, name] = query === undefined ? [] : segmentsAfter(prefix, pageAddress);
    return Boolean(module && name && this.cachedPages.has(`${module}/${name}.html`));
  }
}

/** Keeps the names of what is cached only: any page can name others without end. */
function updateNames(names: Set<string>, name: string, isCached: boolean): void {
  if (isCached) names.add(name);
  else names.delete(name);
}

function segmentsAfter(prefix: string, url: string): string[] {
  const index = url.indexOf(prefix);
  return index < 0
    ? []
    : url
        .slice(index + prefix.length)
        .split('/')
        .slice(1);
}

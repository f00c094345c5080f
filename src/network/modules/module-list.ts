/** What the local-resource service lists, and how the client writes it down for the local module cache. */
import { isPlainName } from '../../base/files/plain-names';

interface LorqModuleInfo {
  /** Also the name of its folder. */
  name: string;
  host?: string;
  prefix_path?: string;
  priority?: number;
  routes?: Record<string, string>;
  resources?: { url?: string; hash?: string };
}

export interface LorqListResponse {
  errNo?: number;
  data?: { host?: string; prefix_path?: string; modules?: Record<string, LorqModuleInfo> };
}

export interface LorqPrefixModule {
  host?: string;
  prefix_path?: string;
  routes?: string[];
  /** Full paths of the module's pages on this machine. */
  localRoutes?: string[];
}

/** The content of prefix.json: where the modules are on the network, and one member for each of them. */
export interface LorqPrefix {
  host?: string;
  prefix_path?: string;
  [module: string]: LorqPrefixModule | string | undefined;
}

/** Members of the prefix record that are not modules. */
const PREFIX_FIELDS = ['host', 'prefix_path'];

export function moduleOf(prefix: LorqPrefix | null, name: string): LorqPrefixModule | undefined {
  if (!prefix || !Object.hasOwn(prefix, name) || PREFIX_FIELDS.includes(name)) return undefined;
  return prefix[name] as LorqPrefixModule;
}

/** The listed modules, most important first. Names and versions become folders: others than plain ones are left out. */
export function listModules({ data }: LorqListResponse): LorqModuleInfo[] {
  const modules = Object.values(data?.modules ?? {}).filter(
    ({ name, resources }) =>
      isPlainName(name) && !PREFIX_FIELDS.includes(name) && (!resources?.hash || isPlainName(resources.hash)),
  );
  return modules.sort((a, b) => (b.priority ?? 0) - (a.priority ?? 0));
}

/**
 * The new content of prefix.json. What the answer lacks keeps its old value, because without a prefix path no module
 * could be used, and a module that is no longer listed keeps its entry. `findLocalRoutes` returns the pages of a module
 * that are on this machine.
 */
export function mergePrefix(
  answer: LorqListResponse,
  previousPrefix: LorqPrefix,
  findLocalRoutes: (moduleName: string) => string[],
): LorqPrefix {
  const entries = listModules(answer).map(({ name, host, prefix_path, routes = {} }) => [
    name,
    { host, prefix_path, routes: Object.values(routes), localRoutes: findLocalRoutes(name) },
  ]);
  const { host, prefix_path } = answer.data ?? {};
  return {
    ...previousPrefix,
    host: host || previousPrefix.host || '',
    prefix_path: prefix_path || previousPrefix.prefix_path || '',
    ...Object.fromEntries(entries),
  };
}

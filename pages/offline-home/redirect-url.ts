/**
 * Finds the older pages. The host object may have a table that says where they are; otherwise their addresses stay as
 * they are.
 */
interface BaseAddress {
  host?: string;
  prefix_path?: string;
}
export interface RoutingMap extends BaseAddress {
  routes?: Record<string, BaseAddress & { value: string }>;
}

const SERVICE_SCHEME = 'qel';

/** Adds the parameter by which the pages know that they are opened from here. */
export function GetRedirectUrl(address: string, table?: RoutingMap): string {
  const pageAddress = table && address.startsWith(SERVICE_SCHEME) ? resolveAddress(address, table) : address;
  return `${pageAddress}&isNewUILogicKey=1`;
}

function resolveAddress(address: string, table: RoutingMap): string {
  const key = address.split('?', 1)[0]!;
  const route = table.routes && Object.hasOwn(table.routes, key) ? table.routes[key] : undefined;
  const folder = (route?.host ?? table.host ?? '') + (route?.prefix_path ?? table.prefix_path ?? '');
  const mappedAddress = route ? address.replace(key, () => folder + route.value) : address;
  if (!mappedAddress.startsWith(SERVICE_SCHEME)) return mappedAddress;
  const path = mappedAddress
    .replace(`${SERVICE_SCHEME}:/`, '')
    .replace(/pages?\//, '')
    .replace('?', '.html?');
  return `${folder}${path}${path.includes('?') ? '' : '.html'}`;
}

/**
 * Finds the older pages. The host object may have a table that says where they are; otherwise their addresses stay as
 * they are.
 */
interface AddressParts {
  host?: string;
  prefix_path?: string;
}
export interface RoutingMap extends AddressParts {
  routes?: Record<string, AddressParts & { value: string }>;
}

const SERVICE_SCHEME = 'qel';

/** Adds the parameter by which the pages know that they are opened from here. */
export function GetRedirectUrl(address: string, routingMap?: RoutingMap): string {
  const pageAddress =
    routingMap && address.startsWith(SERVICE_SCHEME) ? resolveAddress(address, routingMap) : address;
  return `${pageAddress}&isNewUILogicKey=1`;
}

function resolveAddress(address: string, routingMap: RoutingMap): string {
  const key = address.split('?', 1)[0]!;
  const route =
    routingMap.routes && Object.hasOwn(routingMap.routes, key) ? routingMap.routes[key] : undefined;
  const baseAddress =
    (route?.host ?? routingMap.host ?? '') + (route?.prefix_path ?? routingMap.prefix_path ?? '');
  const mappedAddress = route ? address.replace(key, () => baseAddress + route.value) : address;
  if (!mappedAddress.startsWith(SERVICE_SCHEME)) return mappedAddress;
  const path = mappedAddress
    .replace(`${SERVICE_SCHEME}:/`, '')
    .replace(/pages?\//, '')
    .replace('?', '.html?');
  return `${baseAddress}${path}${path.includes('?') ? '' : '.html'}`;
}

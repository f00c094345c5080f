import os from 'node:os';

/** Whether the computer has an address that others could reach. */
export function isInNetwork(): boolean {
  const addresses = Object.values(os.networkInterfaces()).flat();
  return addresses.some(address => address && !address.internal);
}

import { createJSBridage } from './host-objects';

/** Made as the package loads: a host object that comes later is not seen. */
export const JSBridage = createJSBridage();

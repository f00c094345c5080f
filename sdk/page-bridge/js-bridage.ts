import { createJSBridage } from './host-objects';

/** The client's host objects. They are looked up once, as the package loads: later ones aren't found. */
export const JSBridage = createJSBridage();

/** A global that the service's code expects on this page. The page itself uses the host object. */
import * as HybridSdkCommon from '../../sdk/older-page';

Object.assign(globalThis, { HybridSdkCommon });

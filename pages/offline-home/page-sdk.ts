/** What the service's code finds on this page under this name. The page itself asks the client by its host object. */
import * as HybridSdkCommon from '../../sdk/older-page';

Object.assign(globalThis, { HybridSdkCommon });

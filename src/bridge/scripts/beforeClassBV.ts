/** A game over the home page. It is isolated, and sees only the object `EV2Client` of this script. */
import { port } from '../../shell/page';
import { createGameClient } from '../page/game-client';

Object.defineProperty(globalThis, 'EV2Client', { value: createGameClient(port), enumerable: true });

/** A game over the home page. All it sees of this script is the one object. */
import { port } from '../../shell/page';
import { createGameClient } from '../page/game-client';

Object.defineProperty(globalThis, 'EV2Client', { value: createGameClient(port), enumerable: true });

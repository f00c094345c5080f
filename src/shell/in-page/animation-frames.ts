import { scriptOf } from '../tools/script-of';

/**
 * Runs in every frame. Keeps `requestAnimationFrame` to one call for each picture. Pages of the same site share a process,
 * and there the browser calls back for each view that draws: a game that moves by steps would run twice as fast while
 * something moves in the classroom below.
 */
export const ANIMATION_FRAMES_SCRIPT = scriptOf(keepPace);

function keepPace(): void {
  const { requestAnimationFrame: request, cancelAnimationFrame: cancel } = window;
  /** The time of the last picture for which a callback ran. All callbacks for the same picture get the same time. */
  let lastTime = -1;
  /** The browser's numbers of the requests that were made again, by the number that the page has got. */
  const currentIds = new Map<number, number>();
  window.requestAnimationFrame = callback => {
    const timeWhenRequested = lastTime;
    const run = (time: number) => {
      if (time <= timeWhenRequested) return void currentIds.set(id, request(run));
      currentIds.delete(id);
      lastTime = time;
      callback(time);
    };
    const id = request(run);
    return id;
  };
  window.cancelAnimationFrame = id => {
    cancel(currentIds.get(id) ?? id);
    currentIds.delete(id);
  };
}

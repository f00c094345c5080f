/** Runs in the page of the measurement, where the client's player and the browser's own one play the same lesson. */
import { PlayerEngine } from '../src/bridge/page/media/player-engine';

interface Film {
  video: HTMLVideoElement;
  seek(second: number): void;
  end(): void;
}

const OPEN = {
  ours(place: string): Film {
    const player = new PlayerEngine();
    void player.pullAndPlay(1, { cdn_url: place, start_pos: 0, current_pos_interval: 1000 });
    return {
      video: player.element,
      seek: second => player.seekTo(1, second),
      end: () => player.destroy(),
    };
  },
  bare(place: string): Film {
    const video = document.createElement('video');
    // The playlist lies beside the page, where the browser finds the pieces by itself.
    video.src = place.split('/').at(-1)!;
    void video.play();
    return {
      video,
      seek: second => {
        video.currentTime = second;
      },
      end() {
        video.removeAttribute('src');
        video.load();
      },
    };
  },
};
type Kind = keyof typeof OPEN;

let film: Film | undefined;

/** Opens the film. Resolves with the milliseconds until its first frame is shown. */
async function open(kind: Kind, place: string): Promise<number> {
  const asked = performance.now();
  film = OPEN[kind](place);
  const { video } = film;
  Object.assign(video.style, { position: 'fixed', inset: 0, width: '100%', height: '100%' });
  document.body.append(video);
  await new Promise(resolve => video.requestVideoFrameCallback(resolve));
  return performance.now() - asked;
}

/** Seeks to the given second of the film. Resolves with the milliseconds until the player has found it. */
async function seek(second: number): Promise<number> {
  const { video } = film!;
  const asked = performance.now();
  const found = new Promise(resolve => video.addEventListener('seeked', resolve, { once: true }));
  film!.seek(second);
  await found;
  return performance.now() - asked;
}

function close(): void {
  film?.video.remove();
  film?.end();
  film = undefined;
}

const speedUp = (rate: number): void => {
  film!.video.playbackRate = rate;
};

Object.assign(globalThis, { film: { open, seek, close, speedUp } });

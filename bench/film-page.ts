/** Runs in the page of the measurement, where the client's player and the browser's own one play the same lesson. */
import { copyPart, showVideo } from '../pages/kit/film-picture';
import { PlayerEngine } from '../src/bridge/page/media/player-engine';

interface Film {
  video: HTMLVideoElement;
  /** What the student sees. */
  picture: HTMLElement;
  seek(second: number): void;
  end(): void;
}

/** The courseware and the teacher: their parts of the film, and their sizes in the room. */
const COURSEWARE = { x: 0, y: 0, width: 960, height: 720 };
const TEACHER = { x: 960, y: 0, width: 320, height: 240 };

function createBox(left: number, width: number, height: number): HTMLElement {
  const element = document.createElement('div');
  Object.assign(element.style, { position: 'absolute', left: `${left}px` });
  Object.assign(element.style, { width: `${width}px`, height: `${height}px` });
  return element;
}

function playFilm(player: PlayerEngine, url: string, picture: HTMLElement = player.element): Film {
  void player.pullAndPlay(1, { cdn_url: url, start_pos: 0, current_pos_interval: 1000 });
  return {
    video: player.element,
    picture,
    seek: second => player.seekTo(1, second),
    end: () => player.destroy(),
  };
}

const PLAYERS = {
  client: (url: string): Film => playFilm(new PlayerEngine(), url),
  /** As in the room for downloaded lessons, which shows two parts of the film. */
  room(url: string): Film {
    const player = new PlayerEngine();
    const [courseware, teacher] = [createBox(0, 838, 600), createBox(838, 208, 160)];
    showVideo(courseware, player.element, COURSEWARE, 'fill');
    copyPart(teacher, player.element, TEACHER, 'fill');
    const picture = document.createElement('div');
    picture.append(courseware, teacher);
    return playFilm(player, url, picture);
  },
  browser(url: string): Film {
    const video = document.createElement('video');
    // The playlist lies beside the page, where the browser finds the segments by itself.
    video.src = url.split('/').at(-1)!;
    void video.play();
    return {
      video,
      picture: video,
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
type Kind = keyof typeof PLAYERS;

let film: Film | undefined;

/** Opens the film. Resolves with the milliseconds until its first frame is shown. */
async function open(kind: Kind, url: string): Promise<number> {
  const startTime = performance.now();
  film = PLAYERS[kind](url);
  const { video, picture } = film;
  Object.assign(picture.style, { position: 'fixed', inset: 0, width: '100%', height: '100%' });
  document.body.append(picture);
  await new Promise(resolve => video.requestVideoFrameCallback(resolve));
  return performance.now() - startTime;
}

/** Seeks to the given second of the film. Resolves with the milliseconds until the player has found it. */
async function seek(second: number): Promise<number> {
  const { video } = film!;
  const startTime = performance.now();
  const whenSeeked = new Promise(resolve => video.addEventListener('seeked', resolve, { once: true }));
  film!.seek(second);
  await whenSeeked;
  return performance.now() - startTime;
}

function close(): void {
  film?.picture.remove();
  film?.end();
  film = undefined;
}

const speedUp = (rate: number): void => {
  film!.video.playbackRate = rate;
};

Object.assign(globalThis, { film: { open, seek, close, speedUp } });

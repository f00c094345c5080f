/**
 * Writes the sounds of the pages, each from its notes. Run by hand after a change here:
 * `npx tsx artwork/sounds.ts [part of a name ...]`, all of them when none is named. Needs ffmpeg.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type Note, play, toWav } from './synthesizer';

interface Tune {
  seconds: number;
  notes: readonly Note[];
}

/** Notes one after another, `step` seconds apart. */
const melody = (start: number, step: number, pitches: readonly number[], loudness?: number): Note[] =>
  pitches.map((pitch, index) => [start + index * step, pitch, loudness]);
const chord = (start: number, pitches: readonly number[], loudness = 0.45): Note[] =>
  melody(start, 0, pitches, loudness);
/** Like `melody`, but on wooden bars. */
const woodenMelody = (start: number, step: number, pitches: readonly number[]): Note[] =>
  pitches.map((pitch, index) => [start + index * step, pitch, 0.5, 'wood']);

/** The higher the title, the longer its tune. */
const titleTune = (level: number): Tune => ({
  seconds: 2.5 + level * 0.12,
  notes: [
    ...melody(0, 0.12, [72, 76, 79, 84, 88, 91, 96].slice(0, 3 + level)),
    ...chord(0.5 + level * 0.12, [72, 79, 84, 88, 91]),
  ],
});

/** The key is the file's path, relative to `pages`. */
const TUNES: Readonly<Record<string, Tune>> = {
  // The live room's feedback on an answer, and its praise.
  'overlays/live/sounds/right.mp3': {
    seconds: 1.5,
    notes: [...melody(0, 0.11, [72, 76, 79]), ...chord(0.34, [84, 88, 91])],
  },
  'overlays/live/sounds/wrong.mp3': { seconds: 1.2, notes: melody(0, 0.2, [76, 72, 74]) },
  'overlays/live/sounds/join.mp3': {
    seconds: 1.5,
    notes: [...melody(0, 0.13, [72, 79, 76]), ...chord(0.42, [79, 84])],
  },
  'overlays/live/sounds/noJoin.mp3': { seconds: 1.2, notes: melody(0, 0.26, [74, 69]) },
  'overlays/live/sounds/keepTrying.mp3': {
    seconds: 1.5,
    notes: [...melody(0, 0.16, [72, 74, 76]), ...chord(0.5, [79, 83])],
  },
  'overlays/live/sounds/join-video-speech.mp3': {
    seconds: 1.7,
    notes: [...melody(0, 0.09, [72, 76, 79, 84]), ...chord(0.4, [88, 91, 96])],
  },
  'overlays/live/sounds/praise.mp3': {
    seconds: 2,
    notes: [...melody(0, 0.1, [79, 81, 84, 88, 91]), ...chord(0.55, [84, 91, 96])],
  },
  // The teacher's effects: three knocks on the board, as many as its animation shows, and a great flash.
  'overlays/live/sounds/qiaoheiban.mp3': { seconds: 1.2, notes: woodenMelody(0, 0.36, [55, 55, 55]) },
  'overlays/live/sounds/dazhao.mp3': {
    seconds: 2.2,
    notes: [...melody(0, 0.06, [48, 55, 60, 67, 72, 79, 84]), ...chord(0.5, [48, 60, 72, 76, 79, 84])],
  },
  'overlays/live/sounds/label-1.mp3': titleTune(1),
  'overlays/live/sounds/label-2.mp3': titleTune(2),
  'overlays/live/sounds/label-3.mp3': titleTune(3),
  'overlays/live/sounds/label-4.mp3': titleTune(4),
  // The AI room's short feedback on an answer.
  'overlays/ai/public/assets/right-8aa7e3c9.mp3': { seconds: 1.3, notes: melody(0, 0.09, [72, 76, 79, 84]) },
  'overlays/ai/public/assets/wrong-cd5ed9fa.mp3': {
    seconds: 1.1,
    notes: [...woodenMelody(0, 0.2, [67, 64]), ...chord(0.4, [60, 67], 0.25)],
  },
  // The AI room's long feedback. Its panel stays for as long as the sound plays.
  'overlays/ai/public/assets/right-efd4c7e8.mp3': {
    seconds: 4.7,
    notes: [
      ...melody(0, 0.11, [67, 72, 76, 79]),
      ...chord(0.5, [72, 76, 84], 0.6),
      ...woodenMelody(0.9, 0.2, [60, 67, 72, 67, 65, 69, 72, 69]),
      ...melody(0.9, 0.4, [79, 81, 77, 81]),
      ...melody(2.5, 0.1, [79, 81, 83]),
      ...chord(2.85, [72, 76, 79, 84], 0.6),
      ...melody(3.1, 0.09, [88, 91, 96, 100], 0.25),
    ],
  },
  'overlays/ai/public/assets/wrong-f05bd457.mp3': {
    seconds: 3.5,
    notes: [
      ...woodenMelody(0, 0.24, [67, 64, 62]),
      ...melody(0.95, 0.3, [60, 64, 67], 0.5),
      ...chord(1.95, [65, 69, 72], 0.35),
      ...chord(2.4, [64, 67, 72], 0.4),
    ],
  },
  'overlays/ai/public/assets/join-0e4b87a5.mp3': {
    seconds: 4.7,
    notes: [
      ...woodenMelody(0, 0.2, [60, 67, 64, 67, 60, 67, 64, 67, 65, 69, 67, 71]),
      ...melody(0.2, 0.4, [76, 79, 76, 84]),
      ...melody(1.9, 0.2, [81, 79, 77]),
      ...chord(2.6, [72, 76, 79], 0.6),
      ...melody(2.9, 0.1, [84, 88, 91], 0.3),
    ],
  },
  // The test sound with which a student checks the loudspeaker.
  '../static/assets/test.mp3': {
    seconds: 4,
    notes: [
      ...melody(0, 0.3, [72, 76, 79, 84, 79, 76]),
      ...melody(1.9, 0.15, [72, 76, 79]),
      ...chord(2.4, [72, 79, 84, 88]),
    ],
  },
};

const pagesFolder = fileURLToPath(new URL('../pages/', import.meta.url));
const nameParts = process.argv.slice(2);
for (const [path, { notes, seconds }] of Object.entries(TUNES)) {
  if (nameParts.length > 0 && !nameParts.some(part => path.includes(part))) continue;
  const soundPath = pagesFolder + path;
  mkdirSync(dirname(soundPath), { recursive: true });
  const args = ['-y', '-loglevel', 'error', '-i', '-', '-codec:a', 'libmp3lame', '-b:a', '64k', soundPath];
  execFileSync('ffmpeg', args, { input: toWav(play(notes, seconds)) });
}

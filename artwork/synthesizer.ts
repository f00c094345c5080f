/** Plays small tunes on instruments of its own: bells, and bars of wood. */

/** Seconds from the beginning, pitch in semitones (60 is the middle C), loudness up to 1. */
export type Note = readonly [start: number, pitch: number, loudness?: number, instrument?: Instrument];
type Instrument = keyof typeof INSTRUMENTS;

interface Partial {
  /** The partial's frequency, as a multiple of the note's. */
  ratio: number;
  share: number;
  /** Seconds until its loudness has fallen to about a third (1/e). */
  decay: number;
}
const INSTRUMENTS = {
  bell: [
    { ratio: 1, share: 0.6, decay: 0.55 },
    { ratio: 2, share: 0.2, decay: 0.35 },
    { ratio: 3.01, share: 0.12, decay: 0.2 },
    { ratio: 5.4, share: 0.08, decay: 0.07 },
  ],
  wood: [
    { ratio: 1, share: 0.75, decay: 0.18 },
    { ratio: 3.93, share: 0.2, decay: 0.05 },
    { ratio: 9.2, share: 0.05, decay: 0.02 },
  ],
} satisfies Record<string, Partial[]>;

export const SAMPLE_RATE = 44_100;
/** The time until a note is at its loudest. Without it, a note begins with a click. */
const ATTACK_SECONDS = 0.004;
const FADE_SECONDS = 0.25;
const ECHOES = [
  { delaySeconds: 0.11, share: 0.22 },
  { delaySeconds: 0.23, share: 0.11 },
];
const MAX_LOUDNESS = 0.8;

/** Plays the notes. Returns samples between -1 and 1. */
export function play(notes: readonly Note[], seconds: number): Float64Array {
  const dry = new Float64Array(Math.round(seconds * SAMPLE_RATE));
  for (const note of notes) strike(dry, note);
  const wet = dry.map((sample, index) =>
    ECHOES.reduce(
      (sum, { delaySeconds, share }) =>
        sum + share * (dry[index - Math.round(delaySeconds * SAMPLE_RATE)] ?? 0),
      sample,
    ),
  );
  const peak = wet.reduce((highest, sample) => Math.max(highest, Math.abs(sample)), 0);
  return wet.map(
    (sample, index) =>
      (MAX_LOUDNESS / peak) * sample * Math.min(1, (wet.length - index) / (FADE_SECONDS * SAMPLE_RATE)),
  );
}

function strike(samples: Float64Array, [start, pitch, loudness = 0.7, instrument = 'bell']: Note): void {
  const frequency = 440 * 2 ** ((pitch - 69) / 12);
  const startIndex = Math.round(start * SAMPLE_RATE);
  for (let index = startIndex; index < samples.length; index++) {
    const time = (index - startIndex) / SAMPLE_RATE;
    const sound = INSTRUMENTS[instrument].reduce(
      (sum, { ratio, share, decay }) =>
        sum + share * Math.exp(-time / decay) * Math.sin(2 * Math.PI * frequency * ratio * time),
      0,
    );
    samples[index]! += loudness * Math.min(1, time / ATTACK_SECONDS) * sound;
  }
}

/** The samples as a WAV file. */
export function toWav(samples: Float64Array): Buffer {
  const data = Buffer.alloc(samples.length * 2);
  samples.forEach((sample, index) => {
    data.writeInt16LE(Math.round(sample * 32_767), index * 2);
  });
  const header = Buffer.alloc(44);
  header.write('RIFF', 0);
  header.writeUInt32LE(36 + data.length, 4);
  header.write('WAVEfmt ', 8);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20);
  header.writeUInt16LE(1, 22);
  header.writeUInt32LE(SAMPLE_RATE, 24);
  header.writeUInt32LE(SAMPLE_RATE * 2, 28);
  header.writeUInt16LE(2, 32);
  header.writeUInt16LE(16, 34);
  header.write('data', 36);
  header.writeUInt32LE(data.length, 40);
  return Buffer.concat([header, data]);
}

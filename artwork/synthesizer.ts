/** Plays small tunes on instruments of its own: bells, and bars of wood. */

/** Seconds from the beginning, pitch in semitones (60 is the middle C), loudness up to 1. */
export type Note = readonly [at: number, pitch: number, loudness?: number, instrument?: Instrument];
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

export const RATE = 44_100;
/** Seconds until a note is at its loudest: without them it begins with a click. */
const ATTACK = 0.004;
const FADE = 0.25;
const ECHOES = [
  { after: 0.11, share: 0.22 },
  { after: 0.23, share: 0.11 },
];
const LOUDEST = 0.8;

/** Plays the notes. Returns samples between -1 and 1. */
export function played(notes: readonly Note[], seconds: number): Float64Array {
  const dry = new Float64Array(Math.round(seconds * RATE));
  for (const note of notes) strike(dry, note);
  const wet = dry.map((sample, at) =>
    ECHOES.reduce((sum, { after, share }) => sum + share * (dry[at - Math.round(after * RATE)] ?? 0), sample),
  );
  const peak = wet.reduce((highest, sample) => Math.max(highest, Math.abs(sample)), 0);
  return wet.map((sample, at) => (LOUDEST / peak) * sample * Math.min(1, (wet.length - at) / (FADE * RATE)));
}

function strike(samples: Float64Array, [at, pitch, loudness = 0.7, instrument = 'bell']: Note): void {
  const frequency = 440 * 2 ** ((pitch - 69) / 12);
  const start = Math.round(at * RATE);
  for (let place = start; place < samples.length; place++) {
    const time = (place - start) / RATE;
    const sound = INSTRUMENTS[instrument].reduce(
      (sum, { ratio, share, decay }) =>
        sum + share * Math.exp(-time / decay) * Math.sin(2 * Math.PI * frequency * ratio * time),
      0,
    );
    samples[place]! += loudness * Math.min(1, time / ATTACK) * sound;
  }
}

/** The samples as a WAV file. */
export function wave(samples: Float64Array): Buffer {
  const data = Buffer.alloc(samples.length * 2);
  samples.forEach((sample, at) => {
    data.writeInt16LE(Math.round(sample * 32_767), at * 2);
  });
  const head = Buffer.alloc(44);
  head.write('RIFF', 0);
  head.writeUInt32LE(36 + data.length, 4);
  head.write('WAVEfmt ', 8);
  head.writeUInt32LE(16, 16);
  head.writeUInt16LE(1, 20);
  head.writeUInt16LE(1, 22);
  head.writeUInt32LE(RATE, 24);
  head.writeUInt32LE(RATE * 2, 28);
  head.writeUInt16LE(2, 32);
  head.writeUInt16LE(16, 34);
  head.write('data', 36);
  head.writeUInt32LE(data.length, 40);
  return Buffer.concat([head, data]);
}

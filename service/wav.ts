/** Tones as WAV files, for pages and for packages. */
const RATE = 8000;
const LOUDNESS = 12_000;

export interface Tone {
  /** Hertz; 0 is silence. */
  pitch: number;
  seconds: number;
}

export function wavOf(tones: readonly Tone[]): Uint8Array {
  const samples = tones.flatMap(samplesOf);
  const file = new DataView(new ArrayBuffer(44 + 2 * samples.length));
  const text = (at: number, letters: string) =>
    [...letters].forEach((letter, index) => void file.setUint8(at + index, letter.charCodeAt(0)));
  text(0, 'RIFF');
  file.setUint32(4, 36 + 2 * samples.length, true);
  text(8, 'WAVEfmt ');
  file.setUint32(16, 16, true);
  file.setUint16(20, 1, true);
  file.setUint16(22, 1, true);
  file.setUint32(24, RATE, true);
  file.setUint32(28, RATE * 2, true);
  file.setUint16(32, 2, true);
  file.setUint16(34, 16, true);
  text(36, 'data');
  file.setUint32(40, 2 * samples.length, true);
  for (const [at, sample] of samples.entries()) file.setInt16(44 + 2 * at, sample, true);
  return new Uint8Array(file.buffer);
}

/** Each tone fades, as that of a small bell does. */
function samplesOf({ pitch, seconds }: Tone): number[] {
  const length = Math.round(RATE * seconds);
  return Array.from({ length }, (_, at) => {
    const fading = 1 - (0.7 * at) / length;
    return Math.round(LOUDNESS * fading * Math.sin((at * 2 * Math.PI * pitch) / RATE));
  });
}

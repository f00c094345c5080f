/** Tones and silence as WAV files, for pages, packages and tests. */
const RATE = 8000;
const LOUDNESS = 12_000;

export interface Tone {
  /** Hertz; 0 is silence. */
  pitch: number;
  seconds: number;
}

export const wavOf = (tones: readonly Tone[]): Uint8Array =>
  wavFile(Int16Array.from(tones.flatMap(samplesOf)));

/** 16,000 bytes a second. */
export const silence = (seconds: number): Uint8Array => wavFile(new Int16Array(RATE * seconds));

function wavFile(samples: Int16Array): Uint8Array {
  const file = new DataView(new ArrayBuffer(44 + samples.byteLength));
  const text = (at: number, letters: string) =>
    [...letters].forEach((letter, index) => void file.setUint8(at + index, letter.charCodeAt(0)));
  text(0, 'RIFF');
  file.setUint32(4, 36 + samples.byteLength, true);
  text(8, 'WAVEfmt ');
  file.setUint32(16, 16, true);
  file.setUint16(20, 1, true);
  file.setUint16(22, 1, true);
  file.setUint32(24, RATE, true);
  file.setUint32(28, RATE * 2, true);
  file.setUint16(32, 2, true);
  file.setUint16(34, 16, true);
  text(36, 'data');
  file.setUint32(40, samples.byteLength, true);
  new Int16Array(file.buffer, 44).set(samples);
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

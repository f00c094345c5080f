/** Tones and silence as WAV files, for pages, packages and tests. */
const SAMPLE_RATE = 8000;
const LOUDNESS = 12_000;

export interface Tone {
  /** Hertz; 0 is silence. */
  hertz: number;
  seconds: number;
}

export const createToneFile = (tones: readonly Tone[]): Uint8Array =>
  createWavFile(Int16Array.from(tones.flatMap(samplesOf)));

/** 16,000 bytes a second. */
export const createSilenceFile = (seconds: number): Uint8Array =>
  createWavFile(new Int16Array(SAMPLE_RATE * seconds));

function createWavFile(samples: Int16Array): Uint8Array {
  const file = new DataView(new ArrayBuffer(44 + samples.byteLength));
  const writeText = (offset: number, letters: string) =>
    [...letters].forEach((letter, index) => void file.setUint8(offset + index, letter.charCodeAt(0)));
  writeText(0, 'RIFF');
  file.setUint32(4, 36 + samples.byteLength, true);
  writeText(8, 'WAVEfmt ');
  file.setUint32(16, 16, true);
  file.setUint16(20, 1, true);
  file.setUint16(22, 1, true);
  file.setUint32(24, SAMPLE_RATE, true);
  file.setUint32(28, SAMPLE_RATE * 2, true);
  file.setUint16(32, 2, true);
  file.setUint16(34, 16, true);
  writeText(36, 'data');
  file.setUint32(40, samples.byteLength, true);
  new Int16Array(file.buffer, 44).set(samples);
  return new Uint8Array(file.buffer);
}

/** Each tone fades, as that of a small bell does. */
function samplesOf({ hertz, seconds }: Tone): number[] {
  const length = Math.round(SAMPLE_RATE * seconds);
  return Array.from({ length }, (_, index) => {
    const volume = 1 - (0.7 * index) / length;
    return Math.round(LOUDNESS * volume * Math.sin((index * 2 * Math.PI * hertz) / SAMPLE_RATE));
  });
}

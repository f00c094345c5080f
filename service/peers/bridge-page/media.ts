/** Makes sounds and recordings for the calls, and measures whether a sound is really played. */
import { createToneFile } from '../../wav';

/** The address of a WAV file with a tone. */
export function createSoundUrl(seconds: number): string {
  const file = createToneFile([{ hertz: 440, seconds }]);
  return URL.createObjectURL(new Blob([file as BlobPart], { type: 'audio/wav' }));
}

/**
 * Calls `start`, which starts a sound. Then measures the signal of the media element, to find out whether the sound is
 * really played.
 */
export async function playAndMeasure<Answer>(start: () => Promise<Answer>) {
  const { play } = HTMLMediaElement.prototype;
  let element: HTMLMediaElement | undefined;
  HTMLMediaElement.prototype.play = function () {
    element = this;
    return play.call(this);
  };
  const answer = await start();
  HTMLMediaElement.prototype.play = play;
  return { answer, isHeard: element ? await becomesLoud(element) : false };
}

async function becomesLoud(element: HTMLMediaElement): Promise<boolean> {
  const context = new AudioContext();
  const analyser = context.createAnalyser();
  const { captureStream } = element as unknown as { captureStream(): MediaStream };
  const stream = captureStream.call(element);
  if (stream.getAudioTracks().length === 0) {
    await new Promise(resolve => stream.addEventListener('addtrack', resolve, { once: true }));
  }
  context.createMediaStreamSource(stream).connect(analyser);
  const samples = new Uint8Array(analyser.fftSize);
  for (const endTime = Date.now() + 5000; Date.now() < endTime; ) {
    analyser.getByteTimeDomainData(samples);
    if (samples.some(sample => Math.abs(sample - 128) > 10)) return true;
    await new Promise(resolve => setTimeout(resolve, 20));
  }
  return false;
}

/** The client copies the video into an MP4 file as it is, and not every player supports other codecs in MP4. */
const PORTABLE_TYPE = 'video/webm;codecs=h264';

/** A short recording of a picture that changes, under an address that only this page can read. */
export async function createVideoUrl(): Promise<string> {
  const canvas = Object.assign(document.createElement('canvas'), { width: 160, height: 120 });
  const context = canvas.getContext('2d')!;
  const isSupported = MediaRecorder.isTypeSupported(PORTABLE_TYPE);
  const recorder = new MediaRecorder(
    canvas.captureStream(20),
    isSupported ? { mimeType: PORTABLE_TYPE } : {},
  );
  const parts: Blob[] = [];
  recorder.ondataavailable = ({ data }) => parts.push(data);
  recorder.start();
  for (let step = 0; step < 12; step++) {
    context.fillStyle = `hsl(${step * 30} 60% 50%)`;
    context.fillRect(0, 0, canvas.width, canvas.height);
    await new Promise(resolve => setTimeout(resolve, 50));
  }
  const whenStopped = new Promise(resolve => recorder.addEventListener('stop', resolve));
  recorder.stop();
  await whenStopped;
  // The type has a comma, as that of a recording with sound.
  return URL.createObjectURL(new Blob(parts, { type: `${recorder.mimeType},opus` }));
}

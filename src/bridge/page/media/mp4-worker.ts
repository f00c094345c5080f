/** Runs in a worker of its own: answers each piece of a recording with the same pictures and sound as a part of an MP4 film. */
import { BufferSource, BufferTarget, Conversion, Input, MPEG_TS, Mp4OutputFormat, Output } from 'mediabunny';

/** Seconds. No piece is longer. */
const WHOLE = 3600;

async function toMp4(packets: Uint8Array<ArrayBuffer>): Promise<ArrayBuffer | null> {
  const input = new Input({ formats: [MPEG_TS], source: new BufferSource(packets) });
  const target = new BufferTarget();
  const format = new Mp4OutputFormat({ fastStart: 'fragmented', minimumFragmentDuration: WHOLE });
  const output = new Output({ format, target });
  // Without a start of its own each piece would begin anew, and leave a hole before it.
  const conversion = await Conversion.init({ input, output, trim: { start: 0 }, showWarnings: false });
  await conversion.execute();
  return target.buffer;
}

addEventListener('message', async ({ data }) => postMessage(await toMp4(data).catch(() => null)));

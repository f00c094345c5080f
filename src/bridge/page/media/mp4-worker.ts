/** Runs in a worker. Converts each piece of a recording to a part of an MP4 film, with the same pictures and sound. */
import { BufferSource, BufferTarget, Conversion, Input, MPEG_TS, Mp4OutputFormat, Output } from 'mediabunny';

/** Seconds. No piece is longer, so each becomes a single fragment. */
const WHOLE = 3600;

async function toMp4(packets: Uint8Array<ArrayBuffer>): Promise<ArrayBuffer | null> {
  const input = new Input({ formats: [MPEG_TS], source: new BufferSource(packets) });
  const target = new BufferTarget();
  const format = new Mp4OutputFormat({ fastStart: 'fragmented', minimumFragmentDuration: WHOLE });
  const output = new Output({ format, target });
  // `start: 0` keeps the piece's own timestamps. By default each piece would begin at 0, and leave a hole before it.
  const conversion = await Conversion.init({ input, output, trim: { start: 0 }, showWarnings: false });
  await conversion.execute();
  return target.buffer;
}

addEventListener('message', async ({ data }) => postMessage(await toMp4(data).catch(() => null)));

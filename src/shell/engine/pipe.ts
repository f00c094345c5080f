import { appendFileSync } from 'node:fs';
import type { Readable, Writable } from 'node:stream';
const TRACE = process.env.VELMORA_TRACE;
const t0 = Date.now();
const lines: string[] = [];
if (TRACE) { setInterval(() => { if (lines.length) appendFileSync(TRACE, lines.splice(0).join('')); }, 200).unref(); process.on('exit', () => appendFileSync(TRACE, lines.splice(0).join(''))); }
const trace = (d: string, m: object) => { if (TRACE) lines.push(`${Date.now() - t0} ${d} ${JSON.stringify(m).slice(0, 600)}\n`); };
import type { EngineRecord } from './session';

const END = 0;

/** Reads and writes the engine's messages: JSON texts, each ended by a zero byte. */
export class MessagePipe {
  private parts: Buffer[] = [];

  constructor(
    private readonly output: Writable,
    input: Readable,
    private readonly onMessage: (message: EngineRecord) => void,
    onEnd: () => void,
  ) {
    input.on('data', (chunk: Buffer) => this.take(chunk));
    input.on('close', onEnd);
    // Both ends fail when the browser dies; its end is told once, by "close".
    input.on('error', () => {});
    output.on('error', () => {});
  }

  write(message: EngineRecord): void {
    trace('>', message);
    this.output.write(`${JSON.stringify(message)}\0`);
  }

  private take(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(END); end >= 0; end = chunk.indexOf(END, start)) {
      this.parts.push(chunk.subarray(start, end));
      const text = this.parts.length === 1 ? this.parts[0]!.toString() : Buffer.concat(this.parts).toString();
      this.parts = [];
      start = end + 1;
      const m = JSON.parse(text);
      trace('<', m);
      this.onMessage(m);
    }
    if (start < chunk.length) this.parts.push(chunk.subarray(start));
  }
}

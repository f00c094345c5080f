import type { Readable, Writable } from 'node:stream';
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
    this.output.write(`${JSON.stringify(message)}\0`);
  }

  private take(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(END); end >= 0; end = chunk.indexOf(END, start)) {
      this.parts.push(chunk.subarray(start, end));
      const text = this.parts.length === 1 ? this.parts[0]!.toString() : Buffer.concat(this.parts).toString();
      this.parts = [];
      start = end + 1;
      this.onMessage(JSON.parse(text));
    }
    if (start < chunk.length) this.parts.push(chunk.subarray(start));
  }
}

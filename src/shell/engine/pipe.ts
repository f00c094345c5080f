import type { Readable, Writable } from 'node:stream';

/** Any message of the protocol, or what it carries. `EngineSession` gives each call and event its own type. */
// biome-ignore lint/suspicious/noExplicitAny: see above
export type EngineRecord = Record<string, any>;

const END_OF_MESSAGE = 0;
/** Shorter messages are parsed as they are. */
const LARGE_MESSAGE_BYTES = 100_000;
const PAUSED_REQUEST_START = '{"method":"Fetch.requestPaused"';

/** Reads and writes the engine's messages: JSON texts, each ended by a zero byte. */
export class MessagePipe {
  private parts: Buffer[] = [];

  constructor(
    private readonly output: Writable,
    input: Readable,
    private readonly onMessage: (message: EngineRecord) => void,
    onEnd: () => void,
  ) {
    input.on('data', (chunk: Buffer) => this.receive(chunk));
    input.on('close', onEnd);
    // Both ends fail when the browser dies; its end is told once, by "close".
    input.on('error', () => {});
    output.on('error', () => {});
  }

  write(message: EngineRecord): void {
    this.output.write(`${JSON.stringify(message)}\0`);
  }

  private receive(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(END_OF_MESSAGE); end >= 0; end = chunk.indexOf(END_OF_MESSAGE, start)) {
      this.parts.push(chunk.subarray(start, end));
      const message = this.parts.length === 1 ? this.parts[0]! : Buffer.concat(this.parts);
      this.parts = [];
      start = end + 1;
      this.deliver(message);
    }
    if (start < chunk.length) this.parts.push(chunk.subarray(start));
  }

  /**
   * Drops a message that can't be parsed. A page can cause one, by printing a text that is longer as JSON than any text
   * may be.
   */
  private deliver(message: Buffer): void {
    try {
      this.onMessage(JSON.parse(withoutUpload(message)));
    } catch (error) {
      console.error('a message of the browser is lost:', error);
    }
  }
}

/**
 * Cuts the body out of a message about a paused request. The engine sends the whole body, twice; only what
 * `page-uploads.ts` has put on the disk is left out. The shell reads no bodies, and all pages would wait while it
 * parses some megabytes.
 */
export function withoutUpload(message: Buffer): string {
  if (
    message.length < LARGE_MESSAGE_BYTES ||
    !message.subarray(0, PAUSED_REQUEST_START.length).equals(Buffer.from(PAUSED_REQUEST_START))
  )
    return message.toString();
  const parts: Buffer[] = [];
  let start = 0;
  for (const field of ['"postData":"', '"bytes":"']) {
    for (let index = message.indexOf(field, start); index >= 0; index = message.indexOf(field, start)) {
      const valueStart = index + field.length;
      parts.push(message.subarray(start, valueStart));
      start = endOfText(message, valueStart);
    }
  }
  return Buffer.concat([...parts, message.subarray(start)]).toString();
}

/** Where the quote stands that ends a JSON text. */
function endOfText(message: Buffer, start: number): number {
  const [quote, backslash] = [0x22, 0x5c];
  for (let end = message.indexOf(quote, start); end >= 0; end = message.indexOf(quote, end + 1)) {
    let firstBackslash = end;
    while (message[firstBackslash - 1] === backslash) firstBackslash -= 1;
    if ((end - firstBackslash) % 2 === 0) return end;
  }
  return message.length;
}

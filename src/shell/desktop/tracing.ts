import { createWriteStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import type { EngineSession } from '../engine/session';
import { ShellError } from '../tools/errors';

const PIECE_SIZE = 1024 * 1024;

export async function startTracing(browser: EngineSession, categories: string[]): Promise<void> {
  await browser.send('Tracing.start', {
    transferMode: 'ReturnAsStream',
    traceConfig: { includedCategories: categories },
  });
}

export async function stopTracing(browser: EngineSession, path: string): Promise<string> {
  const whenComplete = new Promise<{ stream?: string }>(resolve => {
    const unsubscribe = browser.on('Tracing.tracingComplete', event => {
      unsubscribe();
      resolve(event);
    });
    browser.onClosed(() => resolve({}));
  });
  await browser.send('Tracing.end');
  const { stream } = await whenComplete;
  if (!stream) throw new ShellError('engine', 'the trace has gone with the engine');
  await pipeline(readPieces(browser, stream), createWriteStream(path));
  return path;
}

async function* readPieces(browser: EngineSession, handle: string): AsyncGenerator<Buffer> {
  try {
    for (let isEnd = false; !isEnd; ) {
      const { data, base64Encoded, eof } = await browser.send('IO.read', { handle, size: PIECE_SIZE });
      yield Buffer.from(data, base64Encoded ? 'base64' : 'utf8');
      isEnd = eof;
    }
  } finally {
    await browser.send('IO.close', { handle });
  }
}

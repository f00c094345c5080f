import { once } from 'node:events';
import { createWriteStream } from 'node:fs';
import { finished } from 'node:stream/promises';
import type { EngineSession } from '../engine/session';

const PIECE = 1024 * 1024;

export async function startTracing(browser: EngineSession, categories: string[]): Promise<void> {
  await browser.send('Tracing.start', {
    transferMode: 'ReturnAsStream',
    traceConfig: { includedCategories: categories },
  });
}

export async function stopTracing(browser: EngineSession, file: string): Promise<string> {
  const complete = new Promise<{ stream?: string }>(resolve => {
    const remove = browser.on('Tracing.tracingComplete', event => {
      remove();
      resolve(event);
    });
    browser.onClosed(() => resolve({}));
  });
  await browser.send('Tracing.end');
  const { stream } = await complete;
  const output = createWriteStream(file);
  for (let isEnd = !stream; !isEnd; ) {
    const piece = await browser.send('IO.read', { handle: stream, size: PIECE });
    const bytes = Buffer.from(piece.data, piece.base64Encoded ? 'base64' : 'utf8');
    if (!output.write(bytes)) await once(output, 'drain');
    isEnd = piece.eof;
  }
  output.end();
  await finished(output);
  if (stream) await browser.send('IO.close', { handle: stream });
  return file;
}

import type { EngineSession } from '../src/shell/engine/session';

/**
 * Answers a text that makes a call and gets an answer by the browser's own means, without the shell's port. Both carry the
 * call's number, or no answer would find its asker.
 */
export async function offerRawCall(session: EngineSession): Promise<string> {
  await session.send('Runtime.addBinding', { name: 'raw' });
  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name === 'raw') session.send('Runtime.evaluate', { expression: `done(${payload})` }).catch(() => {});
  });
  await session.send('Runtime.evaluate', {
    expression: 'asked = []; done = number => asked[number](); 0',
  });
  return `new Promise(resolve => { raw(String(asked.push(resolve) - 1)); })`;
}

import { expect, test, vi } from 'vitest';

const ask = vi.fn(async (..._: unknown[]) => {});
vi.mock('./service', () => ({ ask }));

test("sending one student's practice answers keeps those of another student at the same computer", async () => {
  const answerOf = (uid: string) => ({ uid, practice: 'p1', tid: 4101, value: 1 });
  const storage = new Map([['practice-answers', JSON.stringify(['1', '2'].map(answerOf))]]);
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, value: string) => storage.set(key, value),
  });
  const { sendAnswers } = await import('./practice-answers');
  await sendAnswers('1');
  expect(ask).toHaveBeenCalledTimes(1);
  expect(JSON.parse(storage.get('practice-answers')!)).toEqual([answerOf('2')]);
});

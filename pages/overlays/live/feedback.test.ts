import { expect, test, vi } from 'vitest';

// The module reads the page's globals when it is imported, so they are stubbed before.
await vi.hoisted(async () => (await import('../../../test/support/page-globals')).stubPage());
const { creditOf, createStreakBadge, streakOf, tipsOf, titlesOf } = await import('./feedback');

test.each([
  [{ creditClerk: '+12' }, 12],
  [{ creditClerk: -3 }, -3],
  [{ creditClerk: '' }, 0],
  [{}, 0],
])('the credit of %j is %d', (data, credit) => {
  expect(creditOf(data)).toBe(credit);
});

test('a wrong answer is shown beside the right one, shortened if it is long; a replay, or a record without answers, shows only the tip', () => {
  const wrongAnswer = { type: 4, rightAnswer: '12345678', selfAnswer: '长方形的周长', tipsContent: '再想想' };
  expect(tipsOf(wrongAnswer).answers).toEqual({ right: '12345678', self: '长方形的...' });
  expect(tipsOf({ ...wrongAnswer, isPlayBack: true })).toEqual({ text: '再想想' });
  expect(tipsOf({ ...wrongAnswer, rightAnswer: '', selfAnswer: undefined })).toEqual({ text: '再想想' });
});

test('the tip ends with the title that the student has just got, or else with the next one', () => {
  const titles = { currentLabelName: '小学霸', bizExtData: { nextLabelName: '小精英' } };
  expect(tipsOf({ ...titles, labelInfo: { labelChanged: '1' } }).title).toBe('【小学霸】');
  expect(tipsOf(titles).title).toBe('【小精英】');
  expect(tipsOf({ ...titles, label: 0 }).title).toBeUndefined();
  expect(titlesOf({ currentLabel: 2, labelInfo: { leftUrl: 'x' } }).progress).toMatchObject({
    current: { id: 2 },
    leftUrl: 'x',
  });
});

test('a broken record of the streak costs the badge, not the feedback, and leaves a line', () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {});
  const bizExtData = { aiRemind: { multiCorrect: null } };
  expect(streakOf({ type: 0, isAIAccompany: true, bizExtData })).toBe(0);
  expect(error).toHaveBeenCalledOnce();
});

test('only right answers with the AI companion get a streak badge, which contains the number twice', async () => {
  const rightAnswer = {
    type: 0,
    isAIAccompany: true,
    bizExtData: { aiRemind: { multiCorrect: { num: 7 } } },
  };
  expect([
    streakOf(rightAnswer),
    streakOf({ ...rightAnswer, type: 4 }),
    streakOf({ ...rightAnswer, isAIAccompany: false }),
  ]).toEqual([7, 0, 0]);
  const badge = JSON.stringify(await createStreakBadge(7));
  expect(badge.match(/"t":"7"/g)).toHaveLength(2);
});

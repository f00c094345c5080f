import { expect, test } from 'vitest';
import { EnergyRanking } from './energy-ranking';

const createGroups = (...scores: number[]) =>
  scores.map((score, index) => ({ groupId: index + 1, groupName: `${index + 1}`, score, totalScore: 100 }));

test("groups with equal scores share a rank, and the student's own group comes first", () => {
  const rows = new EnergyRanking().update(createGroups(80, 90, 90), '3');
  expect(rows.map(({ groupId, rankIndex }) => [groupId, rankIndex])).toEqual([
    [3, 0],
    [2, 0],
    [1, 1],
  ]);
});

test("the student's own group is marked as soon as a record names it, and stays marked", () => {
  const ranking = new EnergyRanking();
  for (const ownGroupId of [0, 2]) ranking.update(createGroups(50, 50), ownGroupId);
  expect(ranking.update(createGroups(50, 50), undefined)).toMatchObject([
    { groupId: 2, isOwn: true, color: '' },
    { groupId: 1 },
  ]);
});

test('a group keeps its colour and its last gain, and its score never falls', () => {
  const ranking = new EnergyRanking();
  const [firstRow] = ranking.update(createGroups(10), 9);
  ranking.update(createGroups(25), 9);
  expect(ranking.update(createGroups(20), 9)).toEqual([
    { ...firstRow, score: 25, addScore: 15, percent: 25 },
  ]);
});

test('only five other groups have a colour of their own, and bars stay empty without a total score', () => {
  const rows = new EnergyRanking().update(
    createGroups(7, 6, 5, 4, 3, 2, 1).map(group => ({ ...group, totalScore: 0 })),
    1,
  );
  expect(rows.filter(({ color }) => !color).map(({ groupId }) => groupId)).toEqual([1, 7]);
  expect(rows.every(({ percent }) => percent === 0)).toBe(true);
});

test('scores that come as text are compared as numbers', () => {
  const ranking = new EnergyRanking();
  const createTextGroups = (...scores: string[]) =>
    scores.map((score, index) => ({ groupId: index + 1, groupName: '', score, totalScore: '100' }));
  ranking.update(createTextGroups('9', '20'), 1);
  expect(ranking.update(createTextGroups('100', '20'), 1)).toMatchObject([
    { groupId: 1, score: 100, addScore: 91, percent: 100 },
    { groupId: 2, score: 20 },
  ]);
});

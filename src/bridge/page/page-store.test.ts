import { expect, test } from 'vitest';
import type { PagePort } from '../../shell/page';
import type { StoreChange } from '../../vocabulary/contracts/store';
import { createPageStore } from './page-store';

function openStore(content: object) {
  const sentChanges: StoreChange[] = [];
  let announce = (_: StoreChange) => {};
  const port: Partial<PagePort> = {
    isRootFrame: true,
    requestSync: () => content,
    request: (_, change) => new Promise(() => sentChanges.push(change)),
    on: (_, listener) => {
      announce = listener;
      return () => {};
    },
  };
  return { store: createPageStore(port as PagePort), announce, sentChanges };
}

test("a page's own change is not overwritten by an earlier change of another page that arrives late", () => {
  const { store, announce, sentChanges } = openStore({ count: 0 });
  store.set('count', 1);
  announce({ action: 'set', key: 'count', value: 5 });
  expect(store.get('count')).toBe(1);

  announce(sentChanges[0]!);
  announce({ action: 'set', key: 'count', value: 7 });
  expect(store.get('count')).toBe(7);
  expect(sentChanges).toHaveLength(1);
});

test('a record that a page has replaced does not get what another page has written into the old one', () => {
  const { store, announce } = openStore({});
  store.set('lesson', { page: 1 });
  for (const value of [2, 3]) announce({ action: 'set', key: 'lesson.mark', value });
  expect(store.get('lesson')).toEqual({ page: 1 });
});

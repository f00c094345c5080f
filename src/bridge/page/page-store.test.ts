import { expect, test } from 'vitest';
import type { PagePort } from '../../shell/page';
import type { StoreChange } from '../../vocabulary/contracts/store';
import { createPageStore } from './page-store';

test("a page's own change is not overwritten by an earlier change of another page that arrives late", () => {
  const sentChanges: StoreChange[] = [];
  let announce = (_: StoreChange) => {};
  const port: Partial<PagePort> = {
    isRootFrame: true,
    requestSync: () => ({ count: 0 }),
    request: (_, change) => new Promise(() => sentChanges.push(change)),
    on: (_, listener) => {
      announce = listener;
      return () => {};
    },
  };
  const store = createPageStore(port as PagePort);

  store.set('count', 1);
  announce({ action: 'set', key: 'count', value: 5 });
  expect(store.get('count')).toBe(1);

  announce(sentChanges[0]!);
  announce({ action: 'set', key: 'count', value: 7 });
  expect(store.get('count')).toBe(7);
  expect(sentChanges).toHaveLength(1);
});

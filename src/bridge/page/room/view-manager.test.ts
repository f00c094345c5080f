import { expect, test } from 'vitest';
import { createViewManager } from './view-manager';

test('pages can read the names of the views from a Map and from a record', async () => {
  const port = { request: async () => ({ errNo: 0, data: new Map([[3, 'room']]) }) };
  const { data } = await createViewManager(port as never, () => ({ bwId: 1, bvId: 3 })).getBrowserViews();
  expect([[...data!], Object.entries(data!)]).toEqual([[[3, 'room']], [['3', 'room']]]);
});

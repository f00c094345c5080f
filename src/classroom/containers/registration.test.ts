import { expect, test } from 'vitest';
import type { HostWindowAdaptor } from '../../containers';
import type { LectureRoomConfig } from '../../vocabulary';
import { createContainerConfigs } from './registration';

test('a game gets addresses that lead to its folders, whatever the name of the student', () => {
  const folder = '/home/李 雷 100%#1/lesson';
  const game = { sourceType: 81, sourceTypeName: '', containerName: 'courseContainer', path: folder };
  const facts = { uid: 1, appId: 2, appVersionCode: 3, appHost: '', place: { x: 0, y: 0 }, common: {} };
  const [registration] = createContainerConfigs(
    [{ ...game, resourcePath: folder, hdSourcePath: folder }],
    {} as LectureRoomConfig,
    facts,
    {} as HostWindowAdaptor,
  );
  const { resourceUrl, bundleUrl } = registration!.containerStartParams!;
  for (const address of [resourceUrl, bundleUrl]) {
    expect(decodeURIComponent(new URL(String(address)).pathname)).toBe(folder);
  }
});

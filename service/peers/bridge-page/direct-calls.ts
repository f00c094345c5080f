import type { DacetClientApi } from '../../../src/bridge/page/api';
import { fileCalls } from '../../../src/vocabulary/contracts/first-generation-calls';

/** Calls that are answered by a promise or a callback instead of an event: [what the page shows, the call]. */
export function createDirectCalls(
  client: DacetClientApi,
  folder: string,
): [label: string, run: () => Promise<unknown>][] {
  const fileManager = client.openContextBridge ? client.FileManager : new client.FileManager();
  const v3Call = (method: Parameters<typeof client.invokeMethodV3>[0], params: object) =>
    [`V3 ${method}`, () => client.invokeMethodV3(method, params)] as [string, () => Promise<unknown>];
  return [
    ...fileCalls(folder).map(
      ([method, options]) =>
        [`FileManager.${method}`, () => new Promise(resolve => fileManager[method](options, resolve))] as [
          string,
          () => Promise<unknown>,
        ],
    ),
    v3Call('setLocalData', { key: 'a', value: 1 }),
    v3Call('getLocalData', { key: 'a' }),
    v3Call('delLocalData', { key: 'a' }),
    v3Call('readFile', { filePath: `${folder}/text.json` }),
    v3Call('exerciseBookProgramList', {}),
    [
      'localData',
      async () => {
        client.localData.set('bridgePage.a', 1);
        const [now, later] = [
          client.localData.get('bridgePage.a'),
          await client.localData.getAsync('bridgePage.a'),
        ];
        client.localData.del('bridgePage');
        return { now, later, after: client.localData.get('bridgePage') };
      },
    ],
  ];
}

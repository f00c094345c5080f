import type { PagePort } from '../../shell/page';
import type { preDownloadMessages } from '../../vocabulary/contracts/first-generation';
import { OSKAL_KEY } from '../../vocabulary/switches';
import type { PageMethods } from './page-methods';
import type { PageStore } from './page-store';
import { toTypedPort } from './typed-port';
import { createUniqueTimestamp } from './unique-timestamp';

export type BridgeVersion = 'v1' | 'v2';
type Messages = typeof preDownloadMessages;
type VersionedMessages = { [Name in keyof Messages as `${BridgeVersion}_${Name}`]: Messages[Name] };

/**
 * Adds the methods that fetch courseware ahead of class, unless the table has them already. Both generations of the
 * host object have them, each on channels of its own.
 */
export function injectPreDownload(
  version: BridgeVersion,
  methods: PageMethods,
  pagePort: PagePort,
  store: Pick<PageStore, 'get'>,
): void {
  const port = toTypedPort<VersionedMessages>(pagePort);
  const startChannel = `${version}_startPreDownload` as const;
  methods.startPreDownload ??= (lectureConfig, onReply) => {
    const optimizations = store.get(`OSKAL_CONFIG.${OSKAL_KEY.ZOZODAD_OPTIMIZE}`) as
      | { preDownload?: unknown }
      | undefined;
    if (!optimizations?.preDownload) {
      console.log('preDownload is not open');
      return;
    }
    console.log('start preDownload', lectureConfig);
    const unsubscribe = port.on(startChannel, result => {
      unsubscribe();
      if (typeof onReply === 'function') onReply(result);
    });
    port.send(startChannel, { lectureConfig, uuid: createUniqueTimestamp(), __cbEvent: startChannel });
  };
  methods.stopPreDownload ??= id => port.send(`${version}_stopPreDownload`, id);
}

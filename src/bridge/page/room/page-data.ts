import { LocalCommonData } from '../../../base/class-data/local-common-data';
import type { PagePort } from '../../../shell/page';
import type { systemRequests } from '../../../vocabulary/contracts/second-generation';
import { createPageStore, type PageStore } from '../page-store';
import { toTypedPort } from '../typed-port';

/** The data that a page shares with all others. Created at its first use, because the page has to wait for its copy. */
export class PageData {
  private cachedStore: PageStore | undefined;
  private cachedCommon: LocalCommonData | undefined;

  constructor(private readonly port: PagePort) {}

  /** The persisted store. */
  get store(): PageStore {
    this.cachedStore ??= createPageStore(this.port);
    return this.cachedStore;
  }

  /** What is known about the current class. */
  get common(): LocalCommonData {
    const { request } = toTypedPort<typeof systemRequests>(this.port);
    this.cachedCommon ??= new LocalCommonData(this.store, {
      executeMethod: async call => ({ data: (await request('EV2ExecuteMethod', call)).data }),
    });
    return this.cachedCommon;
  }
}

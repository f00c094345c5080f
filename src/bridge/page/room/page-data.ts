import { LocalCommonData } from '../../../base/class-data/local-common-data';
import type { PagePort } from '../../../shell/page';
import type { systemRequests } from '../../../vocabulary/contracts/second-generation';
import { createPageStore, type PageStore } from '../page-store';
import { typedPort } from '../typed-port';

/** The data that a page shares with all others. Created at its first use, because the page has to wait for its copy. */
export class PageData {
  private madeStore: PageStore | undefined;
  private madeCommon: LocalCommonData | undefined;

  constructor(private readonly port: PagePort) {}

  /** The persisted store. */
  get store(): PageStore {
    this.madeStore ??= createPageStore(this.port);
    return this.madeStore;
  }

  /** What is known about the current class. */
  get common(): LocalCommonData {
    const { request } = typedPort<typeof systemRequests>(this.port);
    this.madeCommon ??= new LocalCommonData(this.store, {
      executeMethod: async call => ({ data: (await request('EV2ExecuteMethod', call)).data }),
    });
    return this.madeCommon;
  }
}

/** Counts what pages are used for: one record an event, sent to the service's collector. */
export type Fields = Record<string, unknown>;
interface Settings {
  /** The project that the records belong to. */
  zpID: string;
  plat: string;
  /** Without a collector records wait. */
  logUrl?: string;
  debug?: boolean;
  env: 'development' | 'production' | 'gray';
}

export class Analytics {
  private readonly common: Fields = { paid: '-1', sdkType: 'h5' };
  private waiting: Fields[] = [];
  private collector: string | undefined;

  constructor(private readonly send = askForImage) {}

  login(id: unknown): void {
    this.common.paid = id;
  }

  config({ zpID, plat, logUrl }: Settings): void {
    Object.assign(this.common, { zpID, plat });
    this.collector = logUrl;
  }

  /** From now on records go out. */
  init(): void {
    const records = this.waiting;
    this.waiting = [];
    for (const record of records) this.deliver(record);
  }

  global(fields: Fields): void {
    Object.assign(this.common, fields);
  }

  track(name: string, params: Fields = {}): void {
    this.deliver({ ...this.common, name: name.trim(), ...params, t: Date.now() });
  }

  private deliver(record: Fields): void {
    if (!this.collector) {
      this.waiting.push(record);
      return;
    }
    const address = new URL(this.collector);
    for (const [field, value] of Object.entries(record)) {
      if (value === undefined || value === null || value === '') continue;
      address.searchParams.set(field, typeof value === 'object' ? JSON.stringify(value) : String(value));
    }
    this.send(address.href);
  }
}

/** A picture is asked for across origins without a question to the collector first; its answer is not read. */
function askForImage(address: string): void {
  new Image().src = address;
}

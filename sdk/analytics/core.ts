import { statsConsole } from './console';
import { StatsLogger } from './logger';
import { startsAutomatically } from './page-globals';
import type { WebPlatform } from './platform/web-platform';
import { ReadyGate } from './ready-gate';
import type { Fields } from './records';
import { Composer } from './rules/composer';
import { DataPoolManager } from './rules/data-pool';
import type { StatsConfig } from './settings';

/** A record that the page itself sends. */
interface TrackedEvent {
  name: string;
  params: Fields;
  /** Ties the record to the steps that are reported to a tester; empty if no tester's run is on. */
  gid: string;
}

/** Makes records of the events that a page reports itself and of those that the project's rules match. */
export class StatsCore {
  readonly config: StatsConfig = { debug: true, buildInTraking: true };
  readonly dataPoolManager = new DataPoolManager();
  readonly logger: StatsLogger;
  readonly composer: Composer;
  /** Opens when the common fields are known; no record goes out before. */
  private readonly gate = new ReadyGate();
  private isSuspended = false;
  private heldEvents: TrackedEvent[] = [];

  constructor(readonly platform: WebPlatform) {
    this.logger = new StatsLogger(this.config, platform);
    this.composer = new Composer({
      config: this.config,
      platform,
      pool: this.dataPoolManager,
      statsGate: this.gate,
      send: record => this.logger.send(record),
    });
  }

  /** Sets the common fields that come from the browser, and fetches the project's rules. */
  init(): void {
    const { family, version, screenWidth, screenHeight, networkType, browser } =
      this.platform.getSystemInfo();
    this.dataPoolManager.setGlobal({
      sv: version,
      s: `${screenWidth}*${screenHeight}`,
      fr: family,
      l: networkType,
      i: this.platform.getCUID(),
      av: browser,
    });
    if (this.config.zpID) void this.composer.update();
    // On a page with `__bd_zpID` the published rules may name another collector, so `composer` opens the gate later.
    if (!startsAutomatically()) this.gate.init();
  }

  track({ name, ...otherFields }: TrackedEvent): void {
    this.deliver({ name: name.trim(), ...otherFields });
  }

  stop(): void {
    this.isSuspended = true;
    this.composer.stop();
  }

  start(): void {
    this.isSuspended = false;
    this.composer.start();
    for (const event of this.heldEvents.splice(0)) this.deliver(event);
  }

  private deliver(event: TrackedEvent): void {
    if (this.isSuspended) {
      this.heldEvents.push(event);
      return;
    }
    const { name, params, gid } = event;
    this.gate.ready(() => {
      const { global, route } = this.dataPoolManager;
      const record: Fields = { ...global, name, ...params, t: Date.now(), gid };
      if (global.sdkType && global.sdkType !== 'general') record.pageUUID = route;
      statsConsole.log('手动打点', record);
      this.logger.send(record);
    });
  }
}

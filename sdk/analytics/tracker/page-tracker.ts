/** Watches the page: when it is shown and hidden, which elements come into sight, what is clicked. */
import { parseJson } from '../../../src/vocabulary/parse-json';
import { attempt, statsConsole } from '../console';
import type { StatsCore } from '../core';
import { page } from '../page-globals';
import { type FoundElement, getHitTargets, getVisibleTargets } from '../platform/elements';
import type { Fields } from '../records';
import { DataType, type EventType, type PageEvent, type Rule } from '../rules/rule';
import type { QaTestTool } from '../testing/test-tool';
import type { Trail } from '../testing/trail';
import { routeOf } from './route';

const CHECK_INTERVAL_MS = 250;

const keyOf = ({ id, qmQueryIndex }: FoundElement) => `${id}-${qmQueryIndex}`;

export class PageTracker {
  private route = '';
  private isShown = false;
  private isHidden = false;
  private startTime = 0;
  private visionCheckTimer: ReturnType<typeof setInterval> | undefined;
  /** Elements whose "view" rules have fired. */
  private readonly viewCache = new Set<string>();
  /** Elements in sight for which "vision" rules have fired. */
  private readonly visionCache = new Set<string>();

  constructor(
    private readonly core: StatsCore,
    private readonly qa: QaTestTool,
  ) {}

  init(): void {
    this.parseUrl();
    this.core.dataPoolManager.appendDataPage(this.route);
    this.visionCheck();
    document.addEventListener('click', this.onClick, true);
    this.pageCheck();
  }

  parseUrl(route?: string): void {
    this.route = routeOf(location, this.core.platform.getSystemInfo().family, route);
    statsConsole.log('ROUTE:', this.route);
    const dataPage = this.core.dataPoolManager.getCurrentDataPage();
    if (dataPage) dataPage.pid = this.route;
  }

  /** Records that the page is shown, unless it is shown already. `onHide` does the same when it is hidden. */
  onShow(): void {
    this.isHidden = false;
    if (this.isShown) return;
    this.isShown = true;
    const name = '$PageShow';
    this.core.composer.composeBuiltin({ name, pageUUID: this.route }, this.qa.startTrail('h5_pso', name));
    this.startTime = Date.now();
    statsConsole.log('页面展现（onShow）');
  }

  onHide(): void {
    this.isShown = false;
    if (this.isHidden) return;
    this.isHidden = true;
    const name = '$PageHide';
    const event_duration = this.startTime ? Date.now() - this.startTime || 1 : 1;
    this.core.composer.composeBuiltin(
      { name, pageUUID: this.route, event_duration },
      this.qa.startTrail('h5_ph', name),
    );
    statsConsole.log('页面展现（onHide）');
  }

  /** Lets "view" rules fire again for the same elements, after a change of route. */
  clearViewCache(): void {
    this.viewCache.clear();
  }

  /** From now on, no element counts as seen, until `visionCheck` is called. Clicks are still recorded. */
  clearVisionCheckTimer(): void {
    clearInterval(this.visionCheckTimer);
  }

  visionCheck(): void {
    this.clearVisionCheckTimer();
    const check = () => attempt('visionCheck error', () => this.checkElements());
    this.visionCheckTimer = setInterval(check, CHECK_INTERVAL_MS);
  }

  /** Always the same function, so that the browser adds it only once, even if a page calls `init` again. */
  private readonly onClick = ({ target }: Event) =>
    attempt('click error', () => this.reportClick(target as Element));

  private pageCheck(): void {
    const reportVisibility = () =>
      attempt('pageCheck error', () => (document.hidden ? this.onHide() : this.onShow()));
    reportVisibility();
    document.addEventListener('visibilitychange', reportVisibility);
    const { fePageResume, fePagePause } = page;
    page.fePageResume = (...values) => {
      attempt('pageShow error', () => this.onShow());
      return fePageResume?.(...values);
    };
    page.fePagePause = (...values) => {
      attempt('pageHide error', () => this.onHide());
      return fePagePause?.(...values);
    };
  }

  private checkElements(): void {
    if (document.hidden) return;
    const { composer } = this.core;
    const types = ['viewShow', 'viewHide'] as const;
    // If an element has rules of both types, only those of `viewHide` are used: they overwrite the others in the map.
    const rules = new Map(
      ([] as [string, Rule[]][]).concat(...types.map(type => [...composer.getRulesByEt(this.route, type)])),
    );
    const ids = new Set(
      ([] as string[]).concat(...types.map(type => composer.getSuspecteds(this.route, type))),
    );
    const { hit, unhit, noDomList } = getVisibleTargets([...ids]);
    for (const element of hit) this.checkElement(element, rules.get(element.id), true);
    for (const element of unhit) this.checkElement(element, rules.get(element.id), false);
    for (const id of noDomList) this.visionCache.delete(`${id}-0`);
  }

  private checkElement(element: FoundElement, rules: readonly Rule[] = [], isInSight: boolean): void {
    const key = keyOf(element);
    for (const { act, et, ln } of rules) {
      if (act === 'view' && !this.viewCache.has(key)) {
        this.viewCache.add(key);
        this.reportExposure(element, et, ln, rules.length);
      }
      if (act === 'vision' && this.visionCache.has(key) !== isInSight) {
        if (isInSight) this.visionCache.add(key);
        else this.visionCache.delete(key);
        this.reportExposure(element, isInSight ? 'viewShow' : 'viewHide', ln, rules.length);
      }
    }
  }

  private reportExposure({ id, dataset }: FoundElement, type: EventType, name: string, count: number): void {
    const gid = this.qa.createId();
    const trails = Array.from({ length: count }, () => this.qa.startTrail('h5_v', name, gid));
    this.reportEvent(type, id, { ...dataset }, trails);
  }

  private reportClick(clicked: Element): void {
    const { composer } = this.core;
    const hit = getHitTargets(composer.getSuspecteds(this.route, 'click'), clicked);
    if (!hit) return;
    statsConsole.log('点击检查');
    const rules = composer.getRulesByEt(this.route, 'click').get(hit.id) ?? [];
    const trails = rules.map(({ ln }) => this.qa.startTrail('h5_c', ln));
    for (const trail of trails) trail.next();
    this.reportEvent('click', hit.id, { ...hit.dataset, ...itemOf(hit.dataset) }, trails);
  }

  private reportEvent(ty: EventType, id: string, ext: Fields, trails: readonly Trail[]): void {
    const { composer, dataPoolManager } = this.core;
    const event: PageEvent = { ty, id, pid: this.route, t: Date.now(), ext };
    dataPoolManager.setData(DataType.Event, event);
    composer.compose(event, trails);
  }
}

/** The list entry that an element shows, if its data attributes hold the list (`qmList`) and the index (`qmIdx`). */
function itemOf({ qmIdx, qmList }: DOMStringMap): Fields {
  if (!qmIdx || !qmList) return {};
  const list = parseJson<Fields | null>(qmList, null);
  return { qmItem: list?.[qmIdx] ?? {} };
}

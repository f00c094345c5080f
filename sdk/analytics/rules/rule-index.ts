/** A project's rules, found by the page's route and by what happens there. */
import { statsConsole } from '../console';
import { isRecord } from '../records';
import { DataType, type EventType, type Rule, type Target } from './rule';

type EventSource = Pick<Target, 'et' | 'eid'>;

const REQUEST_EVENTS = ['reqStart', 'reqSucc', 'reqFail'] as const;

interface WatchedElements {
  /** Elements whose events rules read, be it only in a condition. */
  ids: Set<string>;
  /** Rules by the element that triggers them, in the file's order. */
  rules: Map<string, Rule[]>;
}

/** The events that a condition or a field reads. */
function eventsOf({ ty, et, eid, u }: Target): EventSource[] {
  if (ty === DataType.Event) return [{ et, eid }];
  if (ty !== DataType.Network) return [];
  return REQUEST_EVENTS.map(et => ({ et, eid: u }));
}

export class RuleIndex {
  private readonly elementsByPage = new Map<string, WatchedElements>();

  /** Throws if the file holds no list of rules. A rule that can't be read is skipped. */
  constructor(file: unknown) {
    const rules = isRecord(file) ? file.rules : undefined;
    if (!Array.isArray(rules)) throw new Error('no rules');
    for (const rule of rules as Rule[]) {
      try {
        this.add(rule);
      } catch (error) {
        statsConsole.error('rule error', rule, error);
      }
    }
  }

  rulesOf(route: string, type: EventType): ReadonlyMap<string, Rule[]> {
    return this.getOrAddElements(route, type).rules;
  }

  idsOf(route: string, type: EventType): string[] {
    return [...this.getOrAddElements(route, type).ids];
  }

  private add(rule: Rule): void {
    const { cds = [], fs = [], ps, et, eid } = rule;
    const sources = [...cds.map(({ tar }) => tar), ...fs.map(({ fr }) => fr)];
    const events = [{ et, eid } as EventSource].concat(...sources.map(eventsOf));
    for (const route of ps) {
      const { rules } = this.getOrAddElements(route, et);
      rules.set(eid, [...(rules.get(eid) ?? []), rule]);
      for (const event of events) {
        if (event.et && event.eid) this.getOrAddElements(route, event.et).ids.add(event.eid);
      }
    }
  }

  private getOrAddElements(route: string, type: EventType): WatchedElements {
    const key = `${type} ${route}`;
    const elements = this.elementsByPage.get(key) ?? { ids: new Set(), rules: new Map() };
    this.elementsByPage.set(key, elements);
    return elements;
  }
}

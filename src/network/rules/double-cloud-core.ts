import { DoubleCloudLog } from '../../base/log/logger';
import { localData } from '../../base/store/local-data';
import { appState, STATE } from '../../base/store/state-hub';
import { CloudRulesKey } from '../../vocabulary';
import { applyRules, type CloudRule, type CloudRuleSet, rulesIn } from './rule-sets';

/** Where the rules in force are kept, as JSON text: pages read the persisted copy. */
export interface RuleStore {
  read(): string | undefined;
  write(text: string): void;
}

export const ruleStore: RuleStore = {
  read: () => {
    const text = appState.getState(STATE.APP.CLOUD_RULES) || localData.get(CloudRulesKey.CloudRules);
    return text ? String(text) : undefined;
  },
  write: text => {
    appState.setState(STATE.APP.CLOUD_RULES, text);
    localData.set(CloudRulesKey.CloudRules, text);
  },
};

/** Applies the rules in force. Called for every request, so the text is parsed only when it has changed. */
export class DoubleCloudCore {
  private parsedRules: { text: string; rules: CloudRule[] } | undefined;

  constructor(private readonly store: RuleStore) {}

  /** The address on the host that the rules name for it, or nothing when none fits. */
  _replaceRules(url: string): string | undefined {
    try {
      return applyRules(this.readRules(), url);
    } catch (error) {
      DoubleCloudLog.error('Domain替换_异常_', error);
      return undefined;
    }
  }

  /** The first rule that lists exactly this pattern, or an empty record. */
  _matchHost(pattern: string): CloudRule | Record<string, never> {
    try {
      return this.readRules().find(({ patterns }) => patterns?.includes(pattern)) ?? {};
    } catch {
      return {};
    }
  }

  private readRules(): CloudRule[] {
    const text = this.store.read();
    if (!text) throw new Error('no rules');
    if (this.parsedRules?.text !== text)
      this.parsedRules = { text, rules: rulesIn(JSON.parse(text) as CloudRuleSet[]) };
    return this.parsedRules.rules;
  }
}

export const doubleCloudCore = new DoubleCloudCore(ruleStore);

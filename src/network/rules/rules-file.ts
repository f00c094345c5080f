/**
 * The rules in force, written for components outside the main process: compact JSON with one group of rules from
 * before class and one of the class. Only the main process writes it, one group at a time.
 */
import { readFile, rm } from 'node:fs/promises';
import { DoubleCloudLog } from '../../base/logger';
import { CloudRulesTmpKey } from '../../vocabulary';
import { writeWhole } from '../whole-files';
import type { CloudRule, CloudRuleSet } from './rule-sets';

const DOUBLE_CLOUDE_RETRY_MAX_COUNT = 3;

interface RulesDocument {
  rule: { from: CloudRulesTmpKey; group: CloudRule[] }[];
}

export class RulesFile {
  private failures = 0;
  private lastWrite: Promise<void> = Promise.resolve();

  constructor(private readonly path: string) {}

  /** One after the other: two groups written close together must not lose each other. */
  wirteRulesFile(data: CloudRuleSet, type: CloudRulesTmpKey): Promise<void> {
    const write = this.lastWrite.then(() => this.writeGroup(mergeNeighbours(data.cfg ?? []), type));
    this.lastWrite = write.catch(() => {});
    return write;
  }

  private async writeGroup(group: CloudRule[], type: CloudRulesTmpKey): Promise<void> {
    const content = await this.read();
    if (content === null) return;
    try {
      const document: RulesDocument = content ? JSON.parse(content) : emptyDocument();
      document.rule[type === CloudRulesTmpKey.Course ? 1 : 0]!.group = group;
      await writeWhole(this.path, JSON.stringify(document));
      if (content) this.failures = 0;
      const when = type === CloudRulesTmpKey.Course ? '课中' : '课前';
      DoubleCloudLog.info(`wirteRulesFile - 更新 rule.tmp 文件并写入${when}规则 - ${this.path}`);
    } catch (error) {
      DoubleCloudLog.error('wirteRulesFile - error ', error instanceof Error ? error.message : error);
      this.failures += 1;
      if (this.failures > DOUBLE_CLOUDE_RETRY_MAX_COUNT) return;
      await rm(this.path, { force: true });
      await this.writeGroup(group, type);
    }
  }

  /** "" for a file that is missing or empty, null for one that cannot be read and is left alone. */
  private async read(): Promise<string | null> {
    try {
      return await readFile(this.path, 'utf8');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return '';
      DoubleCloudLog.error('wirteRulesFile - rules.tmp 文件读取失败', error);
      return null;
    }
  }
}

function emptyDocument(): RulesDocument {
  return {
    rule: [
      { from: CloudRulesTmpKey.Nostrel, group: [] },
      { from: CloudRulesTmpKey.Course, group: [] },
    ],
  };
}

/** Consecutive rules of one domain become one; the order decides, so others stay apart. */
function mergeNeighbours(rules: readonly CloudRule[]): CloudRule[] {
  const merged: { domain: string; patterns: string[] }[] = [];
  for (const { domain, patterns = [] } of rules) {
    const last = merged.at(-1);
    if (last?.domain === domain) last.patterns.push(...patterns);
    else merged.push({ domain, patterns: [...patterns] });
  }
  return merged;
}

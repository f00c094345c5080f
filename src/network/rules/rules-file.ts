/**
 * The rules in force, written for components outside the main process: compact JSON with one group of rules from
 * before class and one of the class. Only the main process writes it, one group at a time.
 */
import { mkdir, readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { DoubleCloudLog } from '../../base/log/logger';
import { writeWhole } from '../../base/store/whole-files';
import { KeyedQueue } from '../../base/tools/keyed-queue';
import { rm } from '../../shell/tools/held-files';
import { CloudRulesTmpKey } from '../../vocabulary';
import { type CloudRule, type CloudRuleSet, rulesIn } from './rule-sets';

const DOUBLE_CLOUDE_RETRY_MAX_COUNT = 3;

interface RulesDocument {
  rule: { from: CloudRulesTmpKey; group: CloudRule[] }[];
}

export class RulesFile {
  private failureCount = 0;
  private readonly writeQueue = new KeyedQueue();

  constructor(private readonly path: string) {}

  /** Writes one group after the other, so that two written close together don't overwrite each other. */
  wirteRulesFile(data: CloudRuleSet, type: CloudRulesTmpKey): Promise<void> {
    const group = mergeNeighbours(rulesIn([data]));
    return this.writeQueue.run(this.path, () => this.writeGroup(group, type));
  }

  private async writeGroup(group: CloudRule[], type: CloudRulesTmpKey): Promise<void> {
    const content = await this.read();
    if (content === null) return;
    let document: RulesDocument;
    try {
      document = content ? parseDocument(content) : createEmptyDocument();
    } catch (error) {
      return this.startAnew(error, group, type);
    }
    const [phase, index] = type === CloudRulesTmpKey.Course ? ['课中', 1] : ['课前', 0];
    document.rule[index]!.group = group;
    await mkdir(dirname(this.path), { recursive: true });
    await writeWhole(this.path, JSON.stringify(document));
    if (content !== undefined) this.failureCount = 0;
    const action = content === undefined ? '创建' : '更新';
    DoubleCloudLog.info(`wirteRulesFile - ${action} rule.tmp 文件并写入${phase}规则 - ${this.path}`);
  }

  /** Replaces a damaged file a few times only: another program may damage it again and again. */
  private async startAnew(error: unknown, group: CloudRule[], type: CloudRulesTmpKey): Promise<void> {
    DoubleCloudLog.error('wirteRulesFile - error ', error instanceof Error ? error.message : error);
    this.failureCount += 1;
    if (this.failureCount > DOUBLE_CLOUDE_RETRY_MAX_COUNT) return;
    await rm(this.path, { force: true });
    await this.writeGroup(group, type);
  }

  /** Nothing for a missing file, null for one that cannot be read and is left alone. */
  private async read(): Promise<string | undefined | null> {
    try {
      return await readFile(this.path, 'utf8');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') {
        DoubleCloudLog.debug(`wirteRulesFile - 本地磁盘没有 rule.tmp 文件 - ${this.path}`);
        return undefined;
      }
      DoubleCloudLog.error('wirteRulesFile - rules.tmp 文件读取失败', error);
      return null;
    }
  }
}

function parseDocument(text: string): RulesDocument {
  const document: RulesDocument | null = JSON.parse(text);
  if (!document?.rule?.[0] || !document.rule[1]) throw new Error('not the two groups of rules');
  return document;
}

function createEmptyDocument(): RulesDocument {
  return {
    rule: [
      { from: CloudRulesTmpKey.Nostrel, group: [] },
      { from: CloudRulesTmpKey.Course, group: [] },
    ],
  };
}

/** Consecutive rules of one domain become one; the order decides, so others stay apart. */
function mergeNeighbours(rules: readonly CloudRule[]): CloudRule[] {
  const mergedRules: { domain: string; patterns: string[] }[] = [];
  for (const { domain, patterns = [] } of rules) {
    const lastRule = mergedRules.at(-1);
    if (lastRule?.domain === domain) lastRule.patterns.push(...patterns);
    else mergedRules.push({ domain, patterns: [...patterns] });
  }
  return mergedRules;
}

import { APPInitLog } from '../../base/log/logger';
import { getOSVersion, isMac } from '../../base/tools/environment';

export interface DeviceEnvironment {
  /** As `getOSVersion` names it. */
  os: string;
  /** Units of 1,000,000 bytes. */
  memory: number;
  /** Logical processors. */
  threads: number;
}
type Field = keyof DeviceEnvironment;

const COMPARE = {
  LT: (a: number, b: number) => a < b,
  LTE: (a: number, b: number) => a <= b,
  GT: (a: number, b: number) => a > b,
  GTE: (a: number, b: number) => a >= b,
  EQ: (a: number, b: number) => a === b,
};

/** A group of conditions, a list of allowed texts, or a comparison of numbers. */
export type Condition =
  | { operator: 'AND' | 'OR'; conditions: Condition[] }
  | { field: Field; operator: 'IN'; values: string[] }
  | { field: Field; operator: keyof typeof COMPARE; value: number };

export interface DeviceRule {
  id: string;
  ruleName: string;
  description: string;
  /** What is said when the condition does not hold, and when it does. */
  passTips: readonly [string, string];
  condition: Condition;
}
export type Rating = Pick<DeviceRule, 'id' | 'description' | 'passTips'> & { passed: boolean };

export const PERFORMANCE_RULE_SCHEMA: { version: string; rules: DeviceRule[] } = {
  version: '1.0',
  rules: [
    {
      id: 'NOT_RECOMMENDED',
      ruleName: '不推荐设备',
      description: 'Win7/Win8 或 内存<8G',
      passTips: ['推荐设备', '不推荐设备'],
      condition: {
        operator: 'OR',
        conditions: [
          { field: 'os', operator: 'IN', values: ['win7', 'win8'] },
          { field: 'memory', operator: 'LT', value: 8000 },
        ],
      },
    },
    {
      id: 'LOW_DEVICE',
      ruleName: '低端设备',
      description: '内存<4G 且 线程<4',
      passTips: ['', '低端设备'],
      condition: {
        operator: 'AND',
        conditions: [
          { field: 'memory', operator: 'LT', value: 4000 },
          { field: 'threads', operator: 'LT', value: 4 },
        ],
      },
    },
  ],
};

/** Every Mac is good enough. */
const MAC_DEVICE_CONFIG: Rating[] = PERFORMANCE_RULE_SCHEMA.rules.map(({ id, passTips }) => ({
  id,
  description: 'MAC',
  passTips,
  passed: false,
}));

export function devicePerformance(memory: number, threads: number): Rating[] {
  if (isMac) return MAC_DEVICE_CONFIG;
  return evaluateDeviceRules(PERFORMANCE_RULE_SCHEMA, { os: getOSVersion(), memory, threads });
}

/** All rules, or the one with the given id. */
export function evaluateDeviceRules(
  config: { rules: DeviceRule[] },
  environment: DeviceEnvironment,
  ruleId?: string,
): Rating[] {
  if (!config.rules?.length) throw new Error('Invalid config: rules array is empty');
  try {
    return config.rules
      .filter(rule => ruleId === undefined || rule.id === ruleId)
      .map(({ id, description, passTips, condition }) => ({
        id,
        description,
        passTips,
        passed: isFulfilled(condition, environment),
      }));
  } catch (error) {
    APPInitLog.error('Error evaluating device rules:', error);
    throw error;
  }
}

function isFulfilled(condition: Condition, environment: DeviceEnvironment): boolean {
  if ('conditions' in condition) {
    const isPartFulfilled = (part: Condition) => isFulfilled(part, environment);
    return condition.operator === 'AND'
      ? condition.conditions.every(isPartFulfilled)
      : condition.conditions.some(isPartFulfilled);
  }
  const actual = environment[condition.field];
  if ('values' in condition) return typeof actual === 'string' && condition.values.includes(actual);
  return typeof actual === 'number' && COMPARE[condition.operator](actual, condition.value);
}

/** What the start-up log says of the device. */
export const describeRatings = (ratings: readonly Rating[]) =>
  ratings.map(({ passTips, passed }) => passTips[passed ? 1 : 0]).join(',');

import { SwitchStatus } from '../../../src/vocabulary/room-template';

export type Settings = Record<string, unknown>;
export interface Interaction {
  name: string;
  valid: number;
  value: Settings;
}

/** An interaction that the service doesn't name is hidden, and its name says so. */
export function interaction(table: Settings | undefined, key: string): Interaction {
  const missing = { name: `字段不存在-${key}`, valid: SwitchStatus.HIDE, value: '{}' };
  const { name, valid, value } = (table?.[key] || missing) as typeof missing;
  return { name, valid, value: parsed(value) ?? {} };
}

function parsed(text: unknown): Settings | undefined {
  try {
    const value = typeof text === 'string' ? JSON.parse(text) : undefined;
    return value && typeof value === 'object' ? value : undefined;
  } catch {
    return undefined;
  }
}

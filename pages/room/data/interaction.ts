import { parseJson } from '../../../src/vocabulary/parse-json';
import { SwitchStatus } from '../../../src/vocabulary/room-template';

export type Settings = Record<string, unknown>;
export interface Interaction {
  name: string;
  valid: number;
  value: Settings;
}

/** An interaction that the table lacks is hidden. */
export function interactionOf(table: Settings | undefined, key: string): Interaction {
  const missing = { name: `字段不存在-${key}`, valid: SwitchStatus.HIDE, value: '{}' };
  const { name, valid, value } = (table?.[key] || missing) as typeof missing;
  return { name, valid, value: parseSettings(value) };
}

function parseSettings(text: unknown): Settings {
  const value = typeof text === 'string' && parseJson<unknown>(text, {});
  return value && typeof value === 'object' ? (value as Settings) : {};
}

/** Which features the service has switched on for this class. */
import { CommonData } from '../data/common-data';
import { listOf, type SwitchEntry } from '../data/default-class-data';
import { RoomLogger } from '../kernel/logger';
import { SwitchConfigName } from '../vocabulary/class-data';

const OFF: SwitchEntry = { name: '', status: 0 };
const isOn = ({ status }: SwitchEntry) => status === 1;

const entryOf = (name: string) => (CommonData.getSwitchConfig(name) ?? OFF) as SwitchEntry;

/** Reads the list in the class's first data; the other tests read the list that the client keeps. */
export function getPreSwitchConfigBool(name: string): boolean {
  const list = listOf<SwitchEntry>(CommonData.getInit()?.switchConfig);
  console.log('[SwitchConfig] getPreSwitchConfigBool', JSON.stringify(list), name);
  return isOn(list.find(entry => entry.name === name) ?? OFF);
}

export function isAIAccompany(): boolean {
  const is = getPreSwitchConfigBool(SwitchConfigName.AIAccompany);
  console.log('[ai伴学] 开关 isAIAccompany', is);
  return is;
}

export function isNewInteractResultOn(): boolean {
  const is = isOn(entryOf(SwitchConfigName.isNewInteractResult));
  console.log('[SwitchConfig] 是新(答题反馈、点赞)?', is);
  return is;
}

export function isNewLabelResultOn(): boolean {
  const is = isOn(entryOf(SwitchConfigName.isNewLabelResult));
  RoomLogger.info('remark', '[SwitchConfig] 是新称号?', is);
  return is;
}

let meetingMode: SwitchEntry | undefined;
/** A class doesn't change its mode while a page lives. */
export function getMeetingModeSwitch(): SwitchEntry {
  meetingMode ??= entryOf(SwitchConfigName.meetingMode);
  return meetingMode;
}

export function isMeetingMode(): boolean {
  const is = isOn(getMeetingModeSwitch());
  console.log('[SwitchConfig] 是会议模式吗', is);
  return is;
}

export function initialPowerMode(): boolean {
  return !isMeetingMode() && CommonData.getIsPowerMode?.() === true;
}

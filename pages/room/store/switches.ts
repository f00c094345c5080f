/** Which features the service has switched on for this class. */
import type { RoomCommonData } from '../data/common-data';
import { RoomLogger } from '../kernel/logger';
import { SwitchConfigName } from '../vocabulary/class-data';
import { StyleConfKey } from '../vocabulary/view-events';

interface SwitchEntry {
  name: string;
  status?: number;
}
const OFF: SwitchEntry = { name: '', status: 0 };
const isOn = ({ status }: SwitchEntry) => status === 1;

const findClientSwitch = (data: RoomCommonData, name: string) =>
  (data.getSwitchConfig(name) ?? OFF) as SwitchEntry;

/** Reads the list in the class's first data. `findClientSwitch` reads the list that the client keeps. */
export function getPreSwitchConfigBool(data: RoomCommonData, name: string): boolean {
  const switchConfig: unknown = data.getInit()?.switchConfig;
  // The service sends an empty list as an empty record.
  const list: SwitchEntry[] = Array.isArray(switchConfig) ? switchConfig : [];
  console.log('[SwitchConfig] getPreSwitchConfigBool', JSON.stringify(list), name);
  return isOn(list.find(entry => entry.name === name) ?? OFF);
}

export function isAIAccompany(data: RoomCommonData): boolean {
  const isEnabled = getPreSwitchConfigBool(data, SwitchConfigName.AIAccompany);
  console.log('[ai伴学] 开关 isAIAccompany', isEnabled);
  return isEnabled;
}

export function isNewInteractResultOn(data: RoomCommonData): boolean {
  const isEnabled = isOn(findClientSwitch(data, SwitchConfigName.isNewInteractResult));
  console.log('[SwitchConfig] 是新(答题反馈、点赞)?', isEnabled);
  return isEnabled;
}

export function isNewLabelResultOn(data: RoomCommonData): boolean {
  const isEnabled = isOn(findClientSwitch(data, SwitchConfigName.isNewLabelResult));
  RoomLogger.info('remark', '[SwitchConfig] 是新称号?', isEnabled);
  return isEnabled;
}

/** The type of control bar that a class with a digital human has. */
const DIGITAL_HUMAN_BAR = 2;
export function isDigitalHumanProgressBar(data: RoomCommonData): boolean {
  const isEnabled = data.getStyleConfValue(StyleConfKey.controlBar_type).type === DIGITAL_HUMAN_BAR;
  console.log('[styleConf] 是数字人进度条么? ', isEnabled ? '是' : '否');
  return isEnabled;
}

const meetingModes = new WeakMap<RoomCommonData, SwitchEntry>();
/** A class doesn't change its mode while a page lives. */
export function getMeetingModeSwitch(data: RoomCommonData): SwitchEntry {
  const modeSwitch = meetingModes.get(data) ?? findClientSwitch(data, SwitchConfigName.meetingMode);
  meetingModes.set(data, modeSwitch);
  return modeSwitch;
}

export function isMeetingMode(data: RoomCommonData): boolean {
  const isEnabled = isOn(getMeetingModeSwitch(data));
  console.log('[SwitchConfig] 是会议模式吗', isEnabled);
  return isEnabled;
}

export function initialPowerMode(data: RoomCommonData): boolean {
  return !isMeetingMode(data) && data.getIsPowerMode?.() === true;
}

/** Chooses the definition (HD, SD) with which a classroom's video starts. */
import { isRoomPage } from '../kernel/room-env';
import { COMMON_BIZ_KEY } from '../vocabulary/class-data';
import { VideoDefinition } from '../vocabulary/media';
import type { RoomCommonData } from './common-data';

interface DefinitionRecord {
  default?: VideoDefinition;
  definitionList?: { definitionType: VideoDefinition; title?: string }[];
}
type Source = Pick<RoomCommonData, 'getMixRoomVideoInfo' | 'getGeneralData' | 'getLowDevice'>;

const log = (text: string, ...values: unknown[]) => console.log(`[CommonData-util]: ${text}`, ...values);
const definitionJsonOf = (data: Source) => data.getMixRoomVideoInfo()?.definition as string | undefined;

export function getDefinitionList(data: Source): NonNullable<DefinitionRecord['definitionList']> {
  try {
    return (JSON.parse(definitionJsonOf(data) || '{}') as DefinitionRecord).definitionList ?? [];
  } catch (error) {
    log('getDefinitionList has error ', error);
    return [];
  }
}

export function getDefinitionTitle(type: unknown, data: Source): string {
  const list = getDefinitionList(data);
  if (!Array.isArray(list)) {
    console.log('getDefinitionList() did not return an array');
    return '';
  }
  return list.find(({ definitionType }) => definitionType === type)?.title ?? '';
}

/** What the student chose last, unless the computer is weak; else what the service proposes. */
export function getDefaultDefinition(data: Source, isClassroom = isRoomPage()): VideoDefinition | undefined {
  if (!isClassroom) return VideoDefinition.HD;
  try {
    const definitionJson = definitionJsonOf(data);
    return definitionJson ? chooseDefinition(JSON.parse(definitionJson), data) : VideoDefinition.HD;
  } catch (error) {
    log('清晰度 getDefaultDefinition has error ', error);
    return VideoDefinition.HD;
  }
}

function chooseDefinition(record: DefinitionRecord, data: Source): VideoDefinition | undefined {
  const { HD, SD } = VideoDefinition;
  const proposedType = record.default;
  log(`后端下发的默认清晰度 = ${proposedType}`);
  const lastChosenType = data.getGeneralData(COMMON_BIZ_KEY.currentQuality) as VideoDefinition | undefined;
  log('本地上次存储切换后的清晰度', lastChosenType);
  const isListed = (type: VideoDefinition) => getDefinitionTitle(type, data) !== '';

  if (data.getLowDevice()) {
    const choice = isListed(SD) ? SD : HD;
    log(`走低端设备逻辑  列表 index=0的默认清晰度 = ${proposedType}`, choice);
    return choice;
  }
  if (lastChosenType && isListed(lastChosenType)) {
    log('走本地清晰度', lastChosenType);
    return lastChosenType;
  }
  if (lastChosenType) {
    const list = getDefinitionList(data);
    const firstType = list[0]?.definitionType ?? HD;
    log('兜底 走本地清晰度在列表中没值 走列表index=0 or HD', list.length, firstType);
    return firstType;
  }
  log(`走后端下发的默认清晰度 = ${proposedType}`);
  return proposedType;
}

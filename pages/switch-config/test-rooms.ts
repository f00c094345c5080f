/** A test room, by the ids that its tester has typed. */
export interface TestRoom {
  courseId: string;
  lessonId: string;
  /** AI rooms have one. */
  liveRoomId?: string;
  /** More of the address's query. */
  extraQuery: string;
}

/** What the address of a mixed room may need beside the ids. */
export const QUERY_PRESETS = {
  '回放(课中)': '&isPlayback=1&liveStage=1',
  '回放(课前)': '&isPlayback=1&liveStage=2',
  伴学: '&banxue=1&isPlayback=1',
  清空: '',
} as const;

/** A random name, which no cache knows yet. */
const createFileName = () =>
  `enter-${Array.from(crypto.getRandomValues(new Uint8Array(8)), byte => (byte % 16).toString(16)).join('')}-hycache.html`;

/** Undefined while an id is missing. Everything goes into the address as it was typed. */
export function addressOfTestRoom(
  appHost: string,
  { courseId, lessonId, liveRoomId, extraQuery }: TestRoom,
): string | undefined {
  if (!courseId || !lessonId || liveRoomId === '') return undefined;
  const isAI = liveRoomId !== undefined;
  const folder = isAI ? 'ai-room' : 'mix-room-live';
  const ids = `&courseId=${courseId}&lessonId=${lessonId}${isAI ? `&liveRoomId=${liveRoomId}` : ''}`;
  const joinedQuery = extraQuery.startsWith('&') ? extraQuery : `&${extraQuery}`;
  return `${appHost}/static/hy/${folder}/${createFileName()}?useSwitchTestTool=1${isAI ? '&ai=1' : ''}${ids}${joinedQuery}`;
}

import { roomClient } from './hosts';
import { fetchCourseware } from './lesson-courseware';

export interface Progress {
  percent: number;
  sentence: string;
}

/** Fetches the courseware before the class opens, so that nobody waits for it in the middle of the lesson. */
export async function prepareLesson(onProgress: (progress: Progress) => void): Promise<void> {
  if (!roomClient) return;
  const { href, origin, searchParams } = new URL(location.href);
  await roomClient.invokeMethod.registerEnterRoomFlowConfig(['init']);
  await roomClient.invokeMethod.registerEnterRoomPageConfig({
    init: href,
    commonUi: `${origin}/common-ui.html`,
  });
  await fetchCourseware(roomClient, searchParams, percent =>
    onProgress({ percent: percent * 0.9, sentence: '正在准备课件…' }),
  );
  onProgress({ percent: 90, sentence: '马上就好…' });
}

const VIEW_NAME = 'room';

/** Opens the classroom, as a view over the page that the client has opened. */
export async function openClassroom({ isCoursewareLate = false } = {}): Promise<void> {
  const { href: url } = new URL(`room${location.search}${isCoursewareLate ? '&late=1' : ''}`, location.href);
  if (!roomClient) return location.replace(url);
  const { invokeMethod, bvManager } = roomClient;
  if ((await bvManager.getBrowserViewInfo({ name: VIEW_NAME })).data) return;
  const { data: [width, height] = [innerWidth, innerHeight] } = await invokeMethod.getContentSize();
  const bounding = { x: 0, y: 0, width, height };
  const { errNo } = await bvManager.createBrowserView({ name: VIEW_NAME, url, type: 'ROOM', bounding });
  if (errNo !== 0) throw new Error('教室没能打开');
}

/**
 * Enters the same class again, for a student who has begun without the courseware. The lesson goes on at the same
 * place, now with everything that is shown there.
 */
export function enterAgain(): void {
  void roomClient?.invokeMethod.goClassRoom(JSON.stringify({ enter: location.href, switchRoom: true }));
}

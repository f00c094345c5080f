import { roomClient } from './hosts';
import { fetchCourseware } from './lesson-courseware';

export interface Progress {
  percent: number;
  sentence: string;
}

/** Leads from the page that the client has opened to the classroom, which is a view over it. */
export async function wayIn(tell: (progress: Progress) => void): Promise<void> {
  const page = new URL(location.href);
  const classroom = new URL(`class${page.search}`, page).href;
  if (!roomClient) {
    location.replace(classroom);
    return;
  }
  const { invokeMethod, bvManager } = roomClient;
  await invokeMethod.registerEnterRoomFlowConfig(['init']);
  await invokeMethod.registerEnterRoomPageConfig({ init: page.href });
  await fetchCourseware(roomClient, page.searchParams, percent =>
    tell({ percent: percent * 0.9, sentence: '正在准备课件…' }),
  );
  tell({ percent: 90, sentence: '马上就好…' });
  const size = await invokeMethod.getContentSize();
  const [width = innerWidth, height = innerHeight] = size.data ?? [];
  const bounding = { x: 0, y: 0, width, height };
  const { errNo } = await bvManager.createBrowserView({
    name: 'room',
    url: classroom,
    type: 'ROOM',
    bounding,
  });
  if (errNo !== 0) throw new Error('教室没能打开');
}

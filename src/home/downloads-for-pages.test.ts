import { expect, test, vi } from 'vitest';
import { FakePage, FakeWindow } from '../../test/support/fake-shell';
import type { MessageEvent, Page } from '../shell/types';
import { downloadsForPages } from './downloads-for-pages';
import { windowAdapter } from './window-adapter';

vi.mock('../courseware/offline/downloaded-lessons', () => ({
  DownloadedLessons: class {
    constructor(private readonly dependencies: { send(channel: string, message: unknown): void }) {}
    async startDownload(lessonId: string) {
      this.dependencies.send('news', lessonId);
    }
  },
}));

test('the home page hears of all downloads once, and a page over it as soon as it has asked for one', () => {
  const { page: home } = new FakeWindow({ width: 1280, height: 800 });
  vi.spyOn(windowAdapter, 'beforeClassMainWindow').mockReturnValue({ page: home } as never);
  const pageAbove = new FakePage('view', {});
  const startDownload = (page: Page, lessonId: string) =>
    downloadsForPages.startDownload(
      { page, reply: (...message) => page.send(...message) } as MessageEvent,
      lessonId,
    );
  startDownload(home, 'a');
  startDownload(pageAbove, 'b');
  startDownload(home, 'c');
  pageAbove.end();
  startDownload(home, 'd');
  const lessonsSentTo = ({ sentMessages }: FakePage) => sentMessages.map(([, lessonId]) => lessonId).join('');
  expect([home, pageAbove].map(lessonsSentTo)).toEqual(['abcd', 'bc']);
});

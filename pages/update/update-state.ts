import { computed, reactive, toRefs } from 'vue';
import type { UpdatePushes, updatePageMessages } from '../../src/vocabulary/contracts/update';
import { debounce } from '../kit/debounce';

type UpdateData = Parameters<UpdatePushes['UPDATE_DATA']>[0];
type UpdateChannel = keyof typeof updatePageMessages;

export interface UpdateConnection {
  send(channel: UpdateChannel, value: object): void;
  on<Name extends keyof UpdatePushes>(channel: Name, listener: UpdatePushes[Name]): void;
}

/** How the two generations of the page differ. */
export interface PageKind {
  /** Shown until the offer arrives. */
  initialData: UpdateData | undefined;
  isForced(forceUpdate: unknown): boolean;
  browserDownloadLabel: string;
  progressText(percent: string): string;
  comma: string;
}

export const NEWER_PAGE: PageKind = {
  initialData: { updateInfo: { forceUpdate: 1, content: '新功能升级，快来一起体验吧', url: '' } },
  isForced: forceUpdate => forceUpdate === 1,
  browserDownloadLabel: '去手动下载',
  progressText: percent => `正在下载 (${percent}%)...`,
  comma: ', ',
};

export const OLDER_PAGE: PageKind = {
  initialData: undefined,
  isForced: forceUpdate => Number(forceUpdate) === 1,
  browserDownloadLabel: '去浏览器下载',
  progressText: percent => `正在下载(${percent}%)…`,
  comma: '，',
};

/** Texts for the failures that the main process reports; any other failure is a failed download. */
const FAILURE_TEXTS: Readonly<Record<string, string>> = {
  address: '暂时没有可用的安装包',
  diskFull: '磁盘空间不足，请清理后重试',
  installer: '安装程序没有打开',
};

type Step = 'offered' | 'downloading' | 'failed' | 'completed';

/** What the update page shows and what its buttons do. */
export function useUpdate(connection: UpdateConnection | undefined, kind: PageKind) {
  const state = reactive({
    step: 'offered' as Step,
    data: kind.initialData,
    percent: 0,
    failureText: '',
    edition: '',
  });
  const updateInfo = computed(() => state.data?.updateInfo ?? {});
  const send = (channel: UpdateChannel, value = {}) => connection?.send(channel, value);

  connection?.on('update:currentAppName', name => {
    state.edition = name;
  });
  connection?.on('UPDATE_DATA', data => {
    state.data = data;
  });
  connection?.on('UPDATE_PERCENT', percent => {
    state.percent = percent;
  });
  connection?.on('UPDATE_ERROR', failureCode => {
    Object.assign(state, {
      step: 'failed',
      percent: 0,
      failureText: FAILURE_TEXTS[failureCode] ?? '下载失败',
    });
  });
  connection?.on('UPDATE_COMPLETED', () => {
    state.step = 'completed';
  });
  send('UPDATE_PAGE_FINISH');

  return {
    ...toRefs(state),
    url: computed(() => updateInfo.value.url),
    notes: computed(() => (state.data ? toNumberedNotes(updateInfo.value.content) : [])),
    /** Even a forced update can be skipped if there is nothing to download. */
    canSkip: computed(() => {
      const isForced = kind.isForced(updateInfo.value.forceUpdate);
      if (state.step === 'failed') return !isForced || !updateInfo.value.url;
      return state.step === 'offered' && !isForced;
    }),
    progressText: computed(() => kind.progressText(state.percent.toFixed(2))),
    download() {
      const retry = state.step === 'failed';
      state.step = 'downloading';
      send('UPDATE_DOWNING', { retry });
    },
    /** Each message opens the browser, which then downloads the installer once more. */
    downloadInBrowser: debounce(() => {
      send('MANUAL_DOWNLOAD', { url: updateInfo.value.url, retry: state.step === 'failed' });
    }),
    skip: () => send('UPDATE_SHOW_MAIN'),
    exit: () => send('UPDATE_EXIT_APP'),
  };
}

function toNumberedNotes(content: unknown): string[] {
  if (typeof content === 'string') return content.split('-#').map((part, index) => `${index + 1}.${part}`);
  console.log('升级文案设置失败');
  return [];
}

import { computed, reactive, toRefs } from 'vue';

/** The answer of the update check, as the update flow hands it to the page. */
export interface UpdateData {
  manualDownload?: boolean;
  updateInfo: { url: string; forceUpdate?: number | string; content?: string };
}

export interface UpdateFlow {
  send(channel: string, value?: unknown): void;
  on(channel: string, listener: (value: unknown) => void): void;
}

type Step = 'waiting' | 'offered' | 'downloading' | 'failed';

/** What the update page shows and what its buttons do. */
export function useUpdate(flow: UpdateFlow | undefined) {
  const state = reactive({ step: 'waiting' as Step, data: undefined as UpdateData | undefined, percent: 0 });
  const send = (channel: string, value?: unknown) => flow?.send(channel, value);

  flow?.on('UPDATE_DATA', value => {
    state.data = value as UpdateData;
    state.step = 'offered';
  });
  flow?.on('UPDATE_PERCENT', value => {
    state.percent = Number(value);
  });
  flow?.on('UPDATE_ERROR', () => {
    state.step = 'failed';
    state.percent = 0;
  });
  send('UPDATE_PAGE_FINISH');

  return {
    ...toRefs(state),
    notes: computed(() => (state.data ? numberedNotes(state.data.updateInfo.content) : [])),
    maySkip: computed(() => state.step !== 'downloading' && Number(state.data?.updateInfo.forceUpdate) !== 1),
    download() {
      state.step = 'downloading';
      send('UPDATE_DOWNING');
    },
    downloadInBrowser(retry = false) {
      const url = state.data?.updateInfo.url;
      send('MANUAL_DOWNLOAD', retry ? { url, retry } : { url });
    },
    skip: () => send('UPDATE_SHOW_MAIN'),
    exit: () => send('UPDATE_EXIT_APP'),
  };
}

function numberedNotes(content: unknown): string[] {
  if (typeof content === 'string') return content.split('-#').map((part, at) => `${at + 1}.${part}`);
  console.log('升级文案设置失败');
  return [];
}

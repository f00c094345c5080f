/** What lies over a video area while the lesson doesn't play. */
export const LectureLoadState = {
  loadCourseware: {
    picture: 'loading-courseware',
    skinKey: 'courseWareLoadState.loadingImg',
    text: '正在加载中...',
  },
  justComing: {
    picture: 'just-coming',
    skinKey: 'courseWareLoadState.waitingImg',
    text: '老师正在火速赶来，请耐心等待哟~',
  },
  stopLiving: {
    picture: 'stop-living',
    skinKey: 'courseWareLoadState.pauseImg',
    text: '老师已暂停直播，正在整理设备',
  },
  classOver: {
    picture: 'class-over',
    skinKey: 'courseWareLoadState.finishImg',
    text: '下课啦~要记得复习哟~',
  },
  living: null,
  loadFail: {
    picture: 'load-fail',
    skinKey: 'courseWareLoadState.failImg',
    text: '页面加载失败，请重新加载~',
  },
} as const;
export type LectureLoadState = NonNullable<(typeof LectureLoadState)[keyof typeof LectureLoadState]>;

/** What classroom pages keep in the page's own storage. */
export const RoomStorageKey = {
  camId: 'CAM_ID',
  signoutkey: 'signout_msgid',
  msgIdListKey: 'headerteacherappear_msgids',
  REPLAY_TEACHER_PLAYER_ID: 'REPLAY_TEACHER_PLAYER_ID',
  hasShowPlaybackTips: 'hasShowPlaybackTips',
  FULLSCREEN_ESC_TIMES: 'FULLSCREEN_ESC_TIMES',
  SMART_ATTENTION_RULE: 'smartAttentionSMART_ATTENTION_RULE',
  SMART_ATTENTION_RULE_URL: 'smartAttentionSMART_ATTENTION_RULE_URL',
  SMART_ATTENTION_ANSWER_INFO: 'smartAttentionSMART_ATTENTION_ANSWER_INFO',
  GLOBAL_USER_UID: 'mixroomlive_global_user_uid',
  GLOBAL_COURSE_ID: 'mixroomlive_current_course_id',
  GLOBAL_LESSON_ID: 'mixroomlive_current_lesson_id',
  GLOBAL_LIVE_ROOM_ID: 'mixroomlive_current_live_room_id',
  OPEN_IDLE_DOWN: 'mixroomlive_open_idle_down',
  DIFF_COOKIE: 'mixroomlive_diff_cookie',
  classFeedback: 'classFeedback',
  isLowDevice: 'isLowDevice',
  distanceMonitor: 'distanceMonitor',
  leaveSeat: 'leaveSeat',
} as const;

/** For room pages of the service; nothing here calls it. The page's storage, with a line in the log for each change. */
export const RoomLocalStore = {
  setItem(key: string, value: unknown): void {
    console.log(`[localStorage]写入{${key}}：`, value);
    localStorage.setItem(key, toText(value));
  },

  getItem(key: string): string | null {
    const value = localStorage.getItem(key);
    console.log(`[localStorage]获取{${key}}:${value}`);
    return value;
  },

  removeItem(key: string): void {
    localStorage.removeItem(key);
    console.log(`[localStorage]删除{${key}}`);
  },

  /** Forgets the lesson, but not the student. */
  exitRoomClear(): void {
    const { GLOBAL_LESSON_ID, GLOBAL_COURSE_ID, GLOBAL_LIVE_ROOM_ID } = RoomStorageKey;
    try {
      for (const key of [GLOBAL_LESSON_ID, GLOBAL_COURSE_ID, GLOBAL_LIVE_ROOM_ID]) this.removeItem(key);
      console.log('[localStorage] 退出教室删除');
    } catch (error) {
      console.error(error);
    }
  },
};

function toText(value: unknown): string {
  if (typeof value !== 'object') return String(value);
  try {
    return JSON.stringify(value);
  } catch (error) {
    console.log(`[localStorage]写入 ${error}`);
    return 'undefined';
  }
}

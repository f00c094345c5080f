/** Courseware writes its log by this method: what a page's console says, the client keeps. */
export function logcat(record: unknown): void {
  try {
    console.log(`【logcat action】 ${JSON.stringify(record)}`);
  } catch (error) {
    console.log('【logcat action】失败', error);
  }
}

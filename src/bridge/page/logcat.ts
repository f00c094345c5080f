/** Writes a log record of courseware to the page's console, which the client records. */
export function logcat(record: unknown): void {
  try {
    console.log(`【logcat action】 ${JSON.stringify(record)}`);
  } catch (error) {
    console.log('【logcat action】失败', error);
  }
}

/** Logs each step to the browser's console, to find out why a record is missing. */
import type { Fields } from './records';

class StatsConsole {
  /** What was sent while `debug` was on. */
  readonly logsCache: Fields[] = [];
  private isOn = false;

  /** Turns these lines on or off; `debug` in the settings turns them on. */
  switch(isOn: boolean): void {
    this.isOn = isOn;
  }

  group(title: string): void {
    if (this.isOn) console.group(`_QM_ ${title}`);
  }

  groupEnd(): void {
    if (this.isOn) console.groupEnd();
  }

  log = (...words: unknown[]): void => this.write('_QM_LOG_', words);
  info = (...words: unknown[]): void => this.write('_QM_INF_', words);
  sys = (...words: unknown[]): void => this.write('_QM_SYS_', words);
  error = (...words: unknown[]): void => this.write('_QM_ERR_', words);

  pushRecord(record: Fields): void {
    this.logsCache.push(record);
  }

  clearRecords(): void {
    this.logsCache.length = 0;
  }

  /** Lists the records in `logsCache`, whether the lines are on or off. */
  groupRecords(): void {
    console.log('_QM_RECORDS_GROUP_');
    console.group('已打点位');
    this.logsCache.forEach(({ name, lnc, pageUUID }, index) => {
      console.log(index, name, lnc, pageUUID);
    });
    console.groupEnd();
  }

  /** Shows the records in `logsCache` as a table. */
  tableRecords(): void {
    console.log('_QM_RECORDS_TABLE_');
    console.table(this.logsCache, ['name', 'lnc', 'pageUUID']);
  }

  private write(tag: string, words: unknown[]): void {
    if (this.isOn) console.log(tag, ...words);
  }
}

export const statsConsole = new StatsConsole();

/** Runs `work` and logs what it throws, so that an error in this package never reaches the page. */
export function attempt(failureText: string, work: () => void): void {
  try {
    work();
  } catch (error) {
    statsConsole.error(failureText, error);
  }
}

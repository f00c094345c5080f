/** Sends the client's logs to the service as zip archives. */
export class LoggerHelper {
  /** Remembers what earlier runs left in the log folder; call before this run's loggers start. */
  _removeLogFileList(): void {}
  _bootstrap(): void {}
  /** The archive after a class. */
  async _exit(): Promise<void> {}
}

export const loggerHelper = new LoggerHelper();

/** A failure as a record: what the system tells (code, system call, path) beside the message. */
export function failureRecord(error: unknown): unknown {
  return error instanceof Error ? { ...error, message: error.message } : error;
}

/** The same as JSON text, for log lines. */
export const failureText = (error: unknown): string => JSON.stringify(failureRecord(error)) ?? String(error);

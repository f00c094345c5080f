/** What an error says; anything else that was thrown, as text. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/**
 * Why a `fetch` has failed. Its message is always "fetch failed"; the code tells an unknown host from a refused
 * certificate.
 */
export function reasonOfFailedFetch(error: unknown): string {
  const { cause } = error as { cause?: { code?: string } };
  return cause?.code ?? messageOf(error);
}

/** A failure as a record: what the system tells (code, system call, path) beside the message. */
function toFailureRecord(error: unknown): unknown {
  return error instanceof Error ? { ...error, message: error.message } : error;
}

/** The same as JSON text, for log lines. */
export function failureText(error: unknown): string {
  try {
    return JSON.stringify(toFailureRecord(error)) ?? String(error);
  } catch {
    return String(error);
  }
}

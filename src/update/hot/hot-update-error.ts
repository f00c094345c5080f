export type FailureCode =
  | 'noAccess'
  | 'downloadError'
  | 'unZipError'
  | 'diffError'
  | 'updateJsonError'
  | 'runtimeError'
  | 'replaceError';

/** Where a hot update has ended, and why. */
export class HotUpdateError extends Error {
  constructor(
    readonly code: FailureCode,
    override readonly cause: unknown,
  ) {
    super(code);
  }
}

export async function runOrFailAs<T>(code: FailureCode, work: () => T | Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (cause) {
    throw new HotUpdateError(code, cause);
  }
}

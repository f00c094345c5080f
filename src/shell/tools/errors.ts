export type ShellErrorKind =
  /** The page, view or window has been destroyed. */
  | 'closed'
  /** Its process has crashed. */
  | 'crashed'
  /** A load did not end with the page that was asked for. */
  | 'load-failed'
  /** The page's own code threw. */
  | 'page-error'
  | 'timeout'
  /** The system or engine said no. */
  | 'refused'
  /** The browser has gone, was not found or is too old. */
  | 'engine';

export class ShellError extends Error {
  override readonly name = 'ShellError';
  constructor(
    readonly kind: ShellErrorKind,
    message: string,
    options?: { cause?: unknown; code?: number; url?: string },
  ) {
    super(message, options);
    this.code = options?.code ?? 0;
    this.url = options?.url ?? '';
  }
  readonly code: number;
  readonly url: string;
}

/** The error code of an aborted load: another load has replaced it, or the page's process has gone. */
export const LOAD_ABORTED = -3;

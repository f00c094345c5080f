export interface Throttled<Value> {
  (value: Value): void;
  /** Drops the value that waits to be passed on. */
  cancel(): void;
}

/** Passes the first value on at once, then the latest one every `intervalMs`. */
export function throttle<Value>(intervalMs: number, emit: (value: Value) => void): Throttled<Value> {
  let timer: NodeJS.Timeout | undefined;
  let latest: { value: Value } | undefined;

  function sendLatest(): void {
    timer = undefined;
    if (latest) send(latest.value);
  }
  function send(value: Value): void {
    latest = undefined;
    timer = setTimeout(sendLatest, intervalMs);
    emit(value);
  }
  return Object.assign(
    (value: Value) => {
      if (timer) latest = { value };
      else send(value);
    },
    {
      cancel() {
        clearTimeout(timer);
        timer = undefined;
        latest = undefined;
      },
    },
  );
}

export interface Throttled<Value> {
  (value: Value): void;
  /** Drops the value that waits to be passed on. */
  cancel(): void;
}

/** Passes the first value on at once, then the latest one each `interval` milliseconds. */
export function throttle<Value>(interval: number, emit: (value: Value) => void): Throttled<Value> {
  let timer: NodeJS.Timeout | undefined;
  let waiting: { value: Value } | undefined;

  function sendWaiting(): void {
    timer = undefined;
    if (waiting) send(waiting.value);
  }
  function send(value: Value): void {
    waiting = undefined;
    timer = setTimeout(sendWaiting, interval);
    emit(value);
  }
  return Object.assign(
    (value: Value) => {
      if (timer) waiting = { value };
      else send(value);
    },
    {
      cancel() {
        clearTimeout(timer);
        timer = undefined;
        waiting = undefined;
      },
    },
  );
}

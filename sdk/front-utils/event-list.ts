// biome-ignore lint/suspicious/noExplicitAny: every event has its own arguments
type Handler = (...values: any[]) => void;

/** Handlers by the name of their event. */
export class EventList {
  readonly eventList: Record<string, { handler: Handler }[]> = {};

  on(name: string, handler: Handler): void {
    this.eventList[name] = [...(this.eventList[name] ?? []), { handler }];
  }
  off(name: string): void {
    delete this.eventList[name];
  }
  emit(name: string, ...values: unknown[]): void {
    for (const { handler } of this.eventList[name] ?? []) handler(...values);
  }
}

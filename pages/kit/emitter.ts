/** What the parts of a page tell each other: each event with its one value, or with nothing. */
type Handler<Value> = (value: Value) => void;

export class Emitter<Events extends object> {
  private readonly handlers = new Map<keyof Events, Handler<never>[]>();

  on<Name extends keyof Events>(event: Name, handler: Handler<Events[Name]>): void {
    this.handlers.set(event, [...(this.handlers.get(event) ?? []), handler]);
  }

  once<Name extends keyof Events>(event: Name, handler: Handler<Events[Name]>): void {
    const hear = (value: Events[Name]) => {
      this.off(event, hear);
      handler(value);
    };
    this.on(event, hear);
  }

  /** At once, in the order in which they began to listen. */
  emit<Name extends keyof Events>(
    event: Name,
    ...[value]: undefined extends Events[Name] ? [] : [Events[Name]]
  ): void {
    for (const handler of this.handlers.get(event) ?? []) handler(value as never);
  }

  /** Without a handler it ends all that listen for the event. */
  off<Name extends keyof Events>(event: Name, handler?: Handler<Events[Name]>): void {
    const others = handler ? (this.handlers.get(event) ?? []).filter(one => one !== handler) : [];
    this.handlers.set(event, others);
  }
}

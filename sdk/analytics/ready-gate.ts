import { attempt } from './console';

/** Queues handlers until `init` is called, then runs them in order. Handlers that come later run at once. */
export class ReadyGate {
  private isOpen = false;
  private waiting: (() => void)[] = [];

  ready(handler: () => void): void {
    if (this.isOpen) handler();
    else this.waiting.push(handler);
  }

  init(): void {
    this.isOpen = true;
    for (const handler of this.waiting.splice(0)) attempt('ready error', handler);
  }
}

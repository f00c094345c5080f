import { attempt } from './console';

/** Queues handlers until `init` is called, then runs them in order. Handlers that come later run at once. */
export class ReadyGate {
  private isOpen = false;
  private waitingHandlers: (() => void)[] = [];

  ready(handler: () => void): void {
    if (this.isOpen) handler();
    else this.waitingHandlers.push(handler);
  }

  init(): void {
    this.isOpen = true;
    for (const handler of this.waitingHandlers.splice(0)) attempt('ready error', handler);
  }
}

import { attempt } from './console';

/** Holds work back until something is there, and then does it in the order in which it came. */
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

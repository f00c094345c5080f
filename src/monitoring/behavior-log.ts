import type { Page } from '../shell/types';

/** What is read of the room window's record. */
export interface RoomWindowRecord {
  currentWindow: { readonly page: Page } | null;
  browserViews: Record<string, { bv: { readonly page: Page } }>;
}

export class BehaviorLog {
  nodePlayerUbs(_options: { target: number | string }): void {}
  nodePlayerError(_options: { catch: number | string; extcode?: unknown }): void {}
  async getSimpleLog(): Promise<string[]> {
    return [];
  }
  async markPerfLog(_extMsg = 'unknown'): Promise<string> {
    return '';
  }
  openListenTask(_room: RoomWindowRecord): void {}
  closeListenTask(): void {}
}

export const behaviorLog = new BehaviorLog();

export type CallMark = 'v1' | 'v2_send' | 'v2_invoke';

export class ActionReport {
  init(): void {}
  mark(_version: CallMark, _name: string): void {}
}

export const actionReport = new ActionReport();

/** What the trace reads of a classroom signal. */
export interface TracedSignal {
  sig_no?: number | string;
  sig_v?: number;
  trace_id?: string | number;
  lesson_id?: string | number;
  room_id?: string | number;
  data?: unknown;
}

export class SignService {
  async signLogUpload(
    _signal: TracedSignal | string,
    _nodeNum: number,
    _channel = '',
    _from = 4,
  ): Promise<void> {}
  async siginLog(_signal: TracedSignal | string, _nodeNum: number, _from = 4): Promise<void> {}
}

export const signInstance = new SignService();

export class TrackService {
  log(_pointName: string, _value: unknown): void {}
}

export const tracingInstance = new TrackService();

/** Sends requests to the file manager's plug-in. Each request names the callback with which the plug-in answers. */

interface Receiver {
  postMessage(text: string): void;
}
/** Embeds a plug-in, whose answers come as texts. */
export type EmbedPlugIn = (listener: (event: { data: string }) => void) => Receiver;

type Parameters = Record<string, unknown>;

export class FilePlugIn {
  private element: Receiver | undefined;
  private readonly listeners = new Map<string, (answer: never) => void>();
  /** Callbacks by the name of the answer that they wait for, in the order of their requests. */
  private readonly pendingRequests = new Map<string, ((answer: never) => void)[]>();

  constructor(private readonly embed: EmbedPlugIn) {}

  /** The element is embedded when it is first needed. */
  send(method: string, parameters: Parameters, callbackName = ''): void {
    this.element ??= this.embed(({ data }) => this.onMessage(data));
    this.element.postMessage(JSON.stringify({ method, parameters, callback: callbackName }));
  }

  on<Answer>(callbackName: string, listener: (answer: Answer) => void): void {
    this.listeners.set(callbackName, listener);
  }

  request<Answer>(method: string, parameters: Parameters, callbackName: string): Promise<Answer> {
    return new Promise(resolve => {
      this.pendingRequests.set(callbackName, [...(this.pendingRequests.get(callbackName) ?? []), resolve]);
      this.send(method, parameters, callbackName);
    });
  }

  private onMessage(text: string): void {
    const { callback, parameters } = JSON.parse(text) as { callback: string; parameters: never };
    const listener = this.pendingRequests.get(callback)?.shift() ?? this.listeners.get(callback);
    listener?.(parameters);
  }
}

/** The part of the package "x11" that the shell uses. */
declare module 'x11' {
  type Callback<T> = (error: Error | null, result: T) => void;
  export interface DisplayEvent {
    name: string;
    /** The window that it is about. */
    wid: number;
    /** Of a "PropertyNotify": the property that has changed. */
    atom?: number;
  }
  export interface Client {
    InternAtom(onlyIfExists: boolean, name: string, done: Callback<number>): void;
    GetProperty(
      remove: 0 | 1,
      windowId: number,
      propertyAtom: number,
      typeAtom: number,
      offset: number,
      length: number,
      done: Callback<{ data: Buffer }>,
    ): void;
    ChangeProperty(
      mode: 0,
      windowId: number,
      propertyAtom: number,
      typeAtom: number,
      format: 32,
      data: Buffer,
    ): void;
    ChangeWindowAttributes(
      windowId: number,
      values: { backgroundPixmap?: number; eventMask?: number; overrideRedirect?: 0 | 1 },
    ): void;
    GetWindowAttributes(windowId: number, done: Callback<{ mapState: number }>): void;
    MapWindow(windowId: number): void;
    UnmapWindow(windowId: number): void;
    SendEvent(windowId: number, propagate: 0 | 1, mask: number, event: Buffer): void;
    on(event: 'error' | 'end', listener: (error: Error) => void): void;
    on(event: 'event', listener: (event: DisplayEvent) => void): void;
    terminate(): void;
  }
  export interface Display {
    client: Client;
    screen: { root: number }[];
  }
  const x11: { createClient(done: Callback<Display>): void };
  export default x11;
}

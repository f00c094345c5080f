/** What can go wrong between the class server and a student; each is a switch on the teacher's desk. */
export interface Faults {
  /** Takes sockets and requests, and never answers. */
  ignoresRequests: boolean;
  /** Milliseconds before a socket opens, and before each answer. */
  delayMs: number;
  /** Delays only the answers to pulls, by this many milliseconds. Pushed signals overtake them. */
  pullDelayMs: number;
  /** Everything comes twice. */
  sendsTwice: boolean;
  /** Numbered signals overtake each other. */
  reordersSignals: boolean;
  /** Lists of signals also hold entries that are no signals. */
  addsStrayEntries: boolean;
  /** Signals aren't pushed: students only get them when they ask. */
  withholdsPushes: boolean;
  /** Numbered signals are pushed, but requests for them are answered with an empty list. */
  hidesSignalsFromPulls: boolean;
  /** The next frame is cut off half-way, and the line with it. */
  truncatesNextFrame: boolean;
  /** Sockets don't open, as in networks that let only HTTP through. */
  opensNoSocket: boolean;
  /** Sockets open, but nothing that the server sends gets through. */
  losesFrames: boolean;
  /** Every signature is refused. */
  refusesSignatures: boolean;
  /** Requests over HTTP are answered with an error, with the service's own refusal, with nonsense or not at all. */
  http: '' | 'error' | 'refusal' | 'nonsense' | 'silent';
}

export const NO_FAULTS: Faults = {
  ignoresRequests: false,
  delayMs: 0,
  pullDelayMs: 0,
  sendsTwice: false,
  reordersSignals: false,
  addsStrayEntries: false,
  withholdsPushes: false,
  hidesSignalsFromPulls: false,
  truncatesNextFrame: false,
  opensNoSocket: false,
  losesFrames: false,
  refusesSignatures: false,
  http: '',
};

/** What can go wrong between the class server and a student; each is a switch on the teacher's desk. */
export interface Faults {
  /** Takes sockets and requests, and never answers. */
  silent: boolean;
  /** Milliseconds before a socket opens, and before each answer. */
  late: number;
  /** Delays only the answers to pulls, by this many milliseconds. Pushed signals overtake them. */
  overtaken: number;
  /** Everything comes twice. */
  twice: boolean;
  /** Numbered signals overtake each other. */
  shuffled: boolean;
  /** Lists of signals also hold entries that are no signals. */
  littered: boolean;
  /** Signals aren't pushed: students only get them when they ask. */
  unpushed: boolean;
  /** Numbered signals are pushed, but requests for them are answered with an empty list. */
  unaware: boolean;
  /** The next frame is cut off half-way, and the line with it. */
  half: boolean;
  /** Sockets don't open, as in networks that let only HTTP through. */
  socketless: boolean;
  /** Sockets open, but nothing that the server sends gets through. */
  mute: boolean;
  /** Every signature is refused. */
  refused: boolean;
  /** Requests over HTTP are answered with an error, with the service's own refusal, with nonsense or not at all. */
  http: '' | 'error' | 'refusal' | 'nonsense' | 'silent';
}

export const NO_FAULTS: Faults = {
  silent: false,
  late: 0,
  overtaken: 0,
  twice: false,
  shuffled: false,
  littered: false,
  unpushed: false,
  unaware: false,
  half: false,
  socketless: false,
  mute: false,
  refused: false,
  http: '',
};

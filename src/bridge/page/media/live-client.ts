/** The live streams that a page watches. Each has its own player, with the methods and events of `PlayerEngine`. */
import { watchPlaylist } from './live-playlist';
import { LiveSession } from './live-session';
import { LiveStream, type MediaServer, type SessionEvents } from './live-stream';
import { type FrameRenderer, PlayerEngine, type PlayParameters } from './player-engine';

type Handler = (...values: unknown[]) => void;

/** A live stream whose sound has failed is played again after this time. */
const SOUND_RETRY_DELAY_MS = 200;

class LivePlayer extends PlayerEngine {
  private stream: LiveStream | undefined;
  /** The code of the last interruption. */
  private lastCode: number | undefined;

  constructor(
    private readonly server: MediaServer,
    options?: ConstructorParameters<typeof PlayerEngine>[0],
  ) {
    super(options);
  }

  protected override async open(position: number): Promise<void> {
    this.closeStream();
    this.lastCode = undefined;
    if (this.addresses.length === 0) return super.open(position);
    const openSession = (events: SessionEvents) => {
      const [address] = this.addresses;
      if (!/^[^?#]*\.m3u8(?:[?#]|$)/.test(address!))
        return new LiveSession(address!, this.server.token, events);
      this.element.srcObject = null;
      void super.open(position);
      return watchPlaylist(this.element, address!, events);
    };
    this.stream = new LiveStream(openSession, this.server, {
      onBegun: media => this.show(media),
      onInterrupted: ({ code, reason }) => {
        // The page isn't told again when a retry fails with the same code.
        const isNews = this.hasEmittedFirstVideo || code !== this.lastCode;
        this.lastCode = code;
        this.expectFirstPicture();
        // Tries the next address, if the page has named several.
        this.addresses.push(this.addresses.shift()!);
        if (!isNews) return;
        console.warn('live stream interrupted', code, reason);
        this.emit('onInterrupted', code, reason);
      },
      onRefused: ({ code, reason }) => {
        console.warn('live stream refused', code, reason);
        this.addresses.shift();
        if (this.addresses.length > 0) return void this.open(position);
        this.closeStream();
        this.fail(code, reason);
      },
    });
  }

  private show(media: MediaProvider): void {
    this.element.srcObject = media;
    this.start();
  }

  /** In a stream of `LiveSession` only the sound can fail, for example while headphones are unplugged. */
  protected override handleError(): void {
    const { srcObject } = this.element;
    // `watchPlaylist` handles the failure of a playlist.
    if (!srcObject) return;
    setTimeout(() => {
      if (this.element.srcObject === srcObject) this.show(srcObject);
    }, SOUND_RETRY_DELAY_MS);
  }

  private closeStream(): void {
    this.stream?.close();
    this.stream = undefined;
    // Otherwise the browser would play the previous playlist again.
    this.element.removeAttribute('src');
    this.element.srcObject = null;
  }

  override stop(): void {
    this.closeStream();
    super.stop();
  }
}

export class LiveClient {
  private readonly players = new Map<unknown, LivePlayer>();
  private readonly handlers: [event: string, handler: Handler][] = [];
  private readonly server: MediaServer = { baseAddress: location.href, token: '', failedAt: 0 };
  private lastId = 0;

  /**
   * `token` is the student's permission to watch, if the server wants one. `api_server` is its address, or only the name
   * of its host.
   */
  async initClient(
    _appId: unknown,
    token = '',
    { api_server }: Record<string, unknown> = {},
  ): Promise<number> {
    const serverAddress = `${api_server ?? ''}`;
    this.server.baseAddress = new URL(
      !serverAddress || serverAddress.includes('//') ? serverAddress : `//${serverAddress}`,
      location.href,
    ).href;
    this.server.token = token;
    return 0;
  }

  /** Creates a player for one more stream. */
  distributePlayer(options?: { renderpool?: readonly FrameRenderer[] }): number {
    this.lastId += 1;
    this.addPlayer(this.lastId, options);
    return this.lastId;
  }

  private addPlayer(id: unknown, options?: { renderpool?: readonly FrameRenderer[] }): LivePlayer {
    const player = new LivePlayer(this.server, options);
    this.players.set(id, player);
    for (const [event, handler] of this.handlers) player.on(event, (...values) => handler(...values, id));
    return player;
  }

  /** Pages may leave the id out if there is one stream. They may also choose it, and set the volume before they play. */
  private getOrAddPlayer(id: unknown = [...this.players.keys()].at(-1)): LivePlayer {
    return this.players.get(id) ?? this.addPlayer(id);
  }

  /** The handler gets the player's id after the event's own values. */
  on(event: string, handler: Handler): void {
    this.handlers.push([event, handler]);
    for (const [id, player] of this.players) player.on(event, (...values) => handler(...values, id));
  }

  async pullAndPlay(id: unknown, parameters: Partial<PlayParameters>): Promise<number> {
    const { cdn_url } = parameters;
    return this.getOrAddPlayer(id).pullAndPlay(id, {
      start_pos: 0,
      current_pos_interval: 1000,
      ...parameters,
      cdn_url: cdn_url && new URL(cdn_url, this.server.baseAddress).href,
    });
  }

  pause = (id?: unknown): void => this.getOrAddPlayer(id).pause();
  resume = (id?: unknown): void => this.getOrAddPlayer(id).resume();
  stop = (id?: unknown): void => this.getOrAddPlayer(id).stop();
  mute = (id: unknown, isMuted: boolean): void => this.getOrAddPlayer(id).mute(id, isMuted);
  setVol = (id: unknown, volume: number): void => this.getOrAddPlayer(id).setVol(id, volume);
  getStatus = (id?: unknown): number => this.getOrAddPlayer(id).getStatus();
  getVideoWidth = (id?: unknown): number => this.getOrAddPlayer(id).getVideoWidth();
  getVideoHeight = (id?: unknown): number => this.getOrAddPlayer(id).getVideoHeight();
  getPlayerStatistics = (id?: unknown) => this.getOrAddPlayer(id).getPlayerStatistics();
  getLocalStreamStatistics = this.getPlayerStatistics;
  getDuration = (id?: unknown): number => this.getOrAddPlayer(id).getDuration();
  changeWindowSize = (place: object): void => this.getOrAddPlayer().changeWindowSize(place);
  /** The element, for a page that shows it itself. */
  getElement = (id?: unknown): HTMLVideoElement => this.getOrAddPlayer(id).element;

  /** Ends one player. Without an id, ends them all and forgets the handlers. */
  destroy(id?: unknown): void {
    for (const [playerId, player] of this.players) {
      if (id !== undefined && playerId !== id) continue;
      player.destroy();
      this.players.delete(playerId);
    }
    if (id === undefined) this.handlers.length = 0;
  }
}

/**
 * One session with a media server, from the offer until the connection ends. Speaks WHEP (WebRTC-HTTP Egress Protocol):
 * a POST with the offer opens the session, and a DELETE ends it.
 */
import type { Session, SessionEvents } from './live-stream';

const SDP = { 'content-type': 'application/sdp' };
/**
 * Milliseconds. After a restart, the server has to answer a whole class. Clients that gave up sooner and sent another
 * request would only make its queue longer.
 */
const ANSWER_LIMIT = 30_000;
const SECOND = 1000;
/** Letters. Some servers refuse with a whole page. */
const LONGEST_REASON = 200;
/** Seconds without a packet after which the connection counts as lost. The first packet may take longer. */
const SILENCE = 4;
const FIRST_SILENCE = 30;

export class LiveSession implements Session {
  /** Seconds in which packets have arrived. */
  seconds = 0;
  private silence = 0;
  private packets = 0;
  private readonly peer = new RTCPeerConnection({ bundlePolicy: 'max-bundle' });
  private readonly watch = setInterval(() => this.countPackets(), SECOND);
  /** The address of the session on the server. Empty until the server has opened it. */
  private address = '';
  private isClosed = false;

  constructor(
    private readonly stream: string,
    private readonly token: string,
    private readonly events: SessionEvents,
  ) {
    addEventListener('pagehide', this.close);
    this.open().catch(error => this.end(error.message));
  }

  private async open(): Promise<void> {
    const { peer } = this;
    peer.onconnectionstatechange = () => {
      if (peer.connectionState === 'failed') this.end('there is no way to the media server');
    };
    this.receive();
    for (const kind of ['audio', 'video']) peer.addTransceiver(kind, { direction: 'recvonly' });
    const offer = await peer.createOffer();
    const answer = await this.ask(this.stream, {
      method: 'POST',
      headers: SDP,
      body: offer.sdp,
      signal: AbortSignal.timeout(ANSWER_LIMIT),
    });
    const { headers } = answer;
    const address = headers.get('location');
    if (address) this.address = new URL(address, answer.url).href;
    if (this.isClosed) {
      this.delete();
      return;
    }
    const text = await answer.text();
    // Some servers take no offers. They open a session nevertheless, and make an offer themselves.
    const isOffer = answer.status === 406 && this.address !== '';
    if (!answer.ok && !isOffer) {
      this.end(text.slice(0, LONGEST_REASON), answer.status, Number(headers.get('retry-after')) || 0);
      return;
    }
    // `setLocalDescription` starts ICE. It comes after the answer, which may name STUN and TURN servers.
    peer.setConfiguration({ ...peer.getConfiguration(), iceServers: serversIn(headers.get('link') ?? '') });
    if (!isOffer) await peer.setLocalDescription(offer);
    await peer.setRemoteDescription({ type: isOffer ? 'offer' : 'answer', sdp: text });
    if (isOffer) {
      await peer.setLocalDescription();
      await this.ask(this.address, { method: 'PATCH', headers: SDP, body: peer.localDescription!.sdp });
    }
    // Sound and picture share one transport. A receiver for which the server sends nothing has none.
    const transport = peer.getReceivers().find(one => one.transport)?.transport;
    transport?.addEventListener('statechange', () => {
      if (transport.state === 'closed') this.end('the media server has ended the connection');
    });
  }

  /**
   * Collects what arrives. A track that is silent from the start, such as that of a camera that is off, would keep the
   * video from playing the other one.
   */
  private receive(): void {
    const received = new MediaStream();
    this.peer.ontrack = ({ track }) => {
      const arrived = () => {
        received.addTrack(track);
        if (received.getTracks().length === 1) this.events.begun(received);
      };
      if (track.muted) track.onunmute = arrived;
      else arrived();
    };
  }

  private ask(address: string, request: RequestInit): Promise<Response> {
    const headers = new Headers(request.headers);
    if (this.token) headers.set('authorization', `Bearer ${this.token}`);
    return fetch(address, { ...request, headers });
  }

  private async countPackets(): Promise<void> {
    // Until the server answers, there is nothing to expect.
    if (!this.peer.remoteDescription) return;
    let packets = 0;
    for (const report of (await this.peer.getStats()).values())
      if (report.type === 'inbound-rtp') packets += report.packetsReceived;
    if (packets > this.packets) {
      this.seconds += 1;
      this.silence = 0;
    } else this.silence += 1;
    this.packets = packets;
    if (this.silence >= (packets ? SILENCE : FIRST_SILENCE)) this.end('the media server sends nothing');
  }

  private end(reason: string, code = -1, wait = 0): void {
    if (this.isClosed) return;
    this.close();
    this.events.lost({ code, reason, wait });
  }

  readonly close = (): void => {
    if (this.isClosed) return;
    this.isClosed = true;
    removeEventListener('pagehide', this.close);
    clearInterval(this.watch);
    this.peer.close();
    this.delete();
  };

  private delete(): void {
    // A server that can't be reached finds out by itself that nobody is left.
    if (this.address) this.ask(this.address, { method: 'DELETE', keepalive: true }).catch(() => {});
  }
}

/** The STUN and TURN servers in a "Link" header, such as `<turn:x.net>; rel="ice-server"; username="u"; credential="c"`. */
function serversIn(links: string): RTCIceServer[] {
  const servers = links.split(/,\s*(?=<)/).filter(link => /;\s*rel="?ice-server\b/.test(link));
  return servers.map(link => {
    const read = (name: string) => new RegExp(`;\\s*${name}="([^"]*)"`).exec(link)?.[1];
    const urls = link.slice(link.indexOf('<') + 1, link.indexOf('>'));
    return { urls, username: read('username'), credential: read('credential') };
  });
}

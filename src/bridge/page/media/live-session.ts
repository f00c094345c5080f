/**
 * One session with a media server, from the offer until the connection ends. Speaks WHEP (WebRTC-HTTP Egress Protocol):
 * a POST with the offer opens the session, and a DELETE ends it.
 */
import type { Session, SessionEvents } from './live-stream';

const SDP_HEADERS = { 'content-type': 'application/sdp' };
/**
 * After a restart, the server has to answer a whole class. Clients that gave up sooner and sent another request would
 * only make its queue longer.
 */
const ANSWER_LIMIT_MS = 30_000;
const SECOND_MS = 1000;
/** Some servers refuse with a whole page. */
const MAX_REASON_LENGTH = 200;
/** Seconds without a packet after which the connection counts as lost. The first packet may take longer. */
const MAX_SILENCE_SECONDS = 4;
const MAX_FIRST_SILENCE_SECONDS = 30;

export class LiveSession implements Session {
  /** Seconds in which packets have arrived. */
  secondsPlayed = 0;
  private silentSeconds = 0;
  private packetCount = 0;
  private readonly peer = new RTCPeerConnection({ bundlePolicy: 'max-bundle' });
  private readonly packetTimer = setInterval(() => this.countPackets(), SECOND_MS);
  /** The address of the session on the server. Empty until the server has opened it. */
  private sessionAddress = '';
  private isClosed = false;

  constructor(
    private readonly streamAddress: string,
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
    this.collectTracks();
    for (const kind of ['audio', 'video']) peer.addTransceiver(kind, { direction: 'recvonly' });
    const offer = await peer.createOffer();
    const response = await this.sendRequest(this.streamAddress, {
      method: 'POST',
      headers: SDP_HEADERS,
      body: offer.sdp,
      signal: AbortSignal.timeout(ANSWER_LIMIT_MS),
    });
    const { headers } = response;
    const address = headers.get('location');
    if (address) this.sessionAddress = new URL(address, response.url).href;
    if (this.isClosed) {
      this.delete();
      return;
    }
    const text = await response.text();
    // Some servers take no offers. They open a session nevertheless, and make an offer themselves.
    const isServerOffer = response.status === 406 && this.sessionAddress !== '';
    if (!response.ok && !isServerOffer) {
      this.end(text.slice(0, MAX_REASON_LENGTH), response.status, Number(headers.get('retry-after')) || 0);
      return;
    }
    // `setLocalDescription` starts ICE. It comes after the answer, which may name STUN and TURN servers.
    peer.setConfiguration({
      ...peer.getConfiguration(),
      iceServers: parseIceServers(headers.get('link') ?? ''),
    });
    if (!isServerOffer) await peer.setLocalDescription(offer);
    await peer.setRemoteDescription({ type: isServerOffer ? 'offer' : 'answer', sdp: text });
    if (isServerOffer) {
      await peer.setLocalDescription();
      await this.sendRequest(this.sessionAddress, {
        method: 'PATCH',
        headers: SDP_HEADERS,
        body: peer.localDescription!.sdp,
      });
    }
    // Sound and picture share one transport. A receiver for which the server sends nothing has none.
    const transport = peer.getReceivers().find(receiver => receiver.transport)?.transport;
    transport?.addEventListener('statechange', () => {
      if (transport.state === 'closed') this.end('the media server has ended the connection');
    });
  }

  /**
   * Collects what arrives. A track that is silent from the start, such as that of a camera that is off, would keep the
   * video from playing the other one.
   */
  private collectTracks(): void {
    const stream = new MediaStream();
    this.peer.ontrack = ({ track }) => {
      const addTrack = () => {
        stream.addTrack(track);
        if (stream.getTracks().length === 1) this.events.onBegun(stream);
      };
      if (track.muted) track.onunmute = addTrack;
      else addTrack();
    };
  }

  private sendRequest(address: string, request: RequestInit): Promise<Response> {
    const headers = new Headers(request.headers);
    if (this.token) headers.set('authorization', `Bearer ${this.token}`);
    return fetch(address, { ...request, headers });
  }

  private async countPackets(): Promise<void> {
    // Until the server answers, there is nothing to expect.
    if (!this.peer.remoteDescription) return;
    let packetCount = 0;
    for (const report of (await this.peer.getStats()).values())
      if (report.type === 'inbound-rtp') packetCount += report.packetsReceived;
    if (packetCount > this.packetCount) {
      this.secondsPlayed += 1;
      this.silentSeconds = 0;
    } else this.silentSeconds += 1;
    this.packetCount = packetCount;
    if (this.silentSeconds >= (packetCount ? MAX_SILENCE_SECONDS : MAX_FIRST_SILENCE_SECONDS))
      this.end('the media server sends nothing');
  }

  private end(reason: string, code = -1, retryAfterSeconds = 0): void {
    if (this.isClosed) return;
    this.close();
    this.events.onLost({ code, reason, retryAfterSeconds });
  }

  readonly close = (): void => {
    if (this.isClosed) return;
    this.isClosed = true;
    removeEventListener('pagehide', this.close);
    clearInterval(this.packetTimer);
    this.peer.close();
    this.delete();
  };

  private delete(): void {
    // A server that can't be reached finds out by itself that nobody is left.
    if (this.sessionAddress)
      this.sendRequest(this.sessionAddress, { method: 'DELETE', keepalive: true }).catch(() => {});
  }
}

/** The STUN and TURN servers in a "Link" header, such as `<turn:x.net>; rel="ice-server"; username="u"; credential="c"`. */
function parseIceServers(links: string): RTCIceServer[] {
  const servers = links.split(/,\s*(?=<)/).filter(link => /;\s*rel="?ice-server\b/.test(link));
  return servers.map(link => {
    const readParameter = (name: string) => new RegExp(`;\\s*${name}="([^"]*)"`).exec(link)?.[1];
    const urls = link.slice(link.indexOf('<') + 1, link.indexOf('>'));
    return { urls, username: readParameter('username'), credential: readParameter('credential') };
  });
}

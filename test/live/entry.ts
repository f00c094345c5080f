/** The page of the tests: a live client, and a media server that answers it. */
import { LiveClient } from '../../src/bridge/page/media/live-client';

/** STUN and TURN servers. The browser refuses a TURN server without a name and password. */
const ICE_SERVERS =
  '<stun:127.0.0.1:9>; rel="ice-server", <turn:127.0.0.1:9>; rel="ice-server"; username="u"; credential="c"';

const server = {
  /** The status of its answers; 0 while it is away. */
  status: 201,
  /** Whether it takes no offers, and makes its own. */
  makesOffers: false,
  /** How often it was asked for the stream. */
  offerCount: 0,
  tracks: { video: createMovingPicture(), audio: createTone() } as Record<string, MediaStreamTrack | null>,
  sessions: new Map<string, RTCPeerConnection>(),

  end(): void {
    for (const peer of server.sessions.values()) peer.close();
    server.sessions.clear();
  },

  /** Takes the place of `fetch`. */
  async answer(address: string, { method, headers, body }: RequestInit): Promise<Response> {
    if (method === 'DELETE') {
      server.sessions.get(address)?.close();
      server.sessions.delete(address);
      return new Response();
    }
    if (method === 'PATCH') {
      await server.sessions.get(address)!.setRemoteDescription({ type: 'answer', sdp: body as string });
      return new Response();
    }
    server.offerCount += 1;
    if (server.status === 0) throw new TypeError('Failed to fetch');
    const isAllowed =
      (headers as Headers).get('authorization') === 'Bearer ticket' && !address.endsWith('/closed');
    const status = isAllowed ? server.status : 401;
    if (status !== 201) return new Response('', { status });

    const peer = new RTCPeerConnection();
    const location = `${address}/${server.offerCount}`;
    server.sessions.set(location, peer);
    if (server.makesOffers) for (const kind of ['audio', 'video']) peer.addTransceiver(kind);
    else await peer.setRemoteDescription({ type: 'offer', sdp: body as string });
    for (const transceiver of peer.getTransceivers()) {
      transceiver.direction = 'sendonly';
      await transceiver.sender.replaceTrack(server.tracks[transceiver.receiver.track.kind]!);
    }
    await peer.setLocalDescription();
    while (peer.iceGatheringState !== 'complete')
      await new Promise(resolve => peer.addEventListener('icegatheringstatechange', resolve, { once: true }));
    const answer = new Response(peer.localDescription!.sdp, {
      status: server.makesOffers ? 406 : 201,
      headers: { location, link: ICE_SERVERS },
    });
    return Object.defineProperty(answer, 'url', { value: address });
  },
};

function createMovingPicture(): MediaStreamTrack {
  const canvas = document.createElement('canvas');
  const context = canvas.getContext('2d')!;
  setInterval(() => {
    context.fillStyle = `hsl(${Date.now() % 360} 80% 50%)`;
    context.fillRect(0, 0, canvas.width, canvas.height);
  }, 40);
  return canvas.captureStream().getVideoTracks()[0]!;
}

function createTone(): MediaStreamTrack {
  const context = new AudioContext();
  const source = new OscillatorNode(context);
  const destination = context.createMediaStreamDestination();
  source.connect(destination);
  source.start();
  return destination.stream.getAudioTracks()[0]!;
}

/** The browser refuses the next connection, as when a page has too many. */
function refuseOnce(): void {
  const { RTCPeerConnection } = globalThis;
  globalThis.RTCPeerConnection = function refuse() {
    Object.assign(globalThis, { RTCPeerConnection });
    throw new Error('Cannot create so many PeerConnections');
  } as never;
}

const live = new LiveClient();
const heard: string[] = [];
const errors: string[] = [];
/** The brightness of each frame that a renderer was given. */
const frameBrightness: number[] = [];
const renderer = {
  fill: (_width: number, _height: number, planes: Uint8Array) => void frameBrightness.push(planes[0]!),
  render() {},
};

/** Plays the stream in a new player, and returns its id. */
async function play(): Promise<number> {
  heard.length = 0;
  await live.initClient('student', 'ticket', { api_server: 'media' });
  const id = live.distributePlayer({ renderpool: [renderer] });
  await live.pullAndPlay(id, { cdn_url: '/class/whep' });
  return id;
}

for (const eventName of ['onFirstVideo', 'onInterrupted', 'onError', 'onCompleted'])
  live.on(eventName, code => heard.push(`${eventName} ${code}`));
addEventListener('error', ({ message }) => errors.push(message));
globalThis.fetch = server.answer as typeof fetch;
Object.assign(globalThis, { server, refuseOnce, live, heard, errors, frameBrightness, play });

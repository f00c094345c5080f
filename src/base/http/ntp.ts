import { createSocket } from 'node:dgram';
import type { LookupAddress } from 'node:dns';
import { lookUp } from '../../shell/network/nearby-hosts';
import { within } from '../../shell/tools/time-limit';

/** Seconds from 1900, where the protocol's time begins, to 1970. */
const EPOCH_OFFSET_SECONDS = 2_208_988_800;
const PACKET_SIZE = 48;
const CLIENT_REQUEST = 0b00_100_011;
const ORIGINATE_OFFSET = 24;
const RECEIVE_OFFSET = 32;
const TRANSMIT_OFFSET = 40;

interface Sample {
  /** The server's clock minus ours, in milliseconds. */
  offsetMs: number;
  /** Round-trip time in milliseconds. The shorter it is, the more exact is the offset. */
  delayMs: number;
}

function readTime(packet: Buffer, offset: number): number {
  const seconds = packet.readUInt32BE(offset);
  // The count starts again in 2036.
  const unixSeconds = (seconds < 2 ** 31 ? seconds + 2 ** 32 : seconds) - EPOCH_OFFSET_SECONDS;
  return unixSeconds * 1000 + (packet.readUInt32BE(offset + 4) * 1000) / 2 ** 32;
}

/** Whether a packet answers our request. Stratum 0 has no time: with it a server asks for fewer requests. */
const isAnswerTo = (requestMark: Uint8Array, answer: Buffer) =>
  answer.length >= PACKET_SIZE &&
  answer[1] !== 0 &&
  answer.subarray(ORIGINATE_OFFSET, RECEIVE_OFFSET).equals(requestMark);

/**
 * Asks a server over IPv4 and over IPv6: some homes have only IPv6, and at many others it leads nowhere. `server` is a host
 * name, with a port if that isn't 123.
 */
async function takeSamples(server: string, timeoutMs: number): Promise<Sample[]> {
  const [host = '', port = '123'] = server.split(':');
  // A socket would look the name up in the queue of the client's own requests, and block that while no server answers.
  const addresses = (await within(lookUp(host), timeoutMs)) ?? [];
  const oneAddressPerFamily = [4, 6].flatMap(
    family => addresses.find(address => address.family === family) ?? [],
  );
  const results = await Promise.allSettled(
    oneAddressPerFamily.map(address => takeSample(address, Number(port), timeoutMs)),
  );
  return results.flatMap(result => (result.status === 'fulfilled' ? [result.value] : []));
}

async function takeSample(
  { address, family }: LookupAddress,
  port: number,
  timeoutMs: number,
): Promise<Sample> {
  const socket = createSocket(family === 6 ? 'udp6' : 'udp4');
  const request = Buffer.alloc(PACKET_SIZE);
  request[0] = CLIENT_REQUEST;
  // The server returns this random mark, so that packets that answer no request of ours can be ignored.
  const requestMark = crypto.getRandomValues(request.subarray(TRANSMIT_OFFSET));
  const startTime = performance.now();
  const sentTime = Date.now();
  try {
    return await new Promise((resolve, reject) => {
      setTimeout(() => reject(new Error(`no answer from ${address}`)), timeoutMs).unref();
      socket.on('error', reject);
      socket.on('message', answer => {
        const delayMs = performance.now() - startTime;
        if (!isAnswerTo(requestMark, answer)) return;
        const serverTime = (readTime(answer, RECEIVE_OFFSET) + readTime(answer, TRANSMIT_OFFSET)) / 2;
        resolve({ offsetMs: serverTime - (sentTime + delayMs / 2), delayMs });
      });
      socket.send(request, port, address, error => error && reject(error));
    });
  } finally {
    socket.close();
  }
}

/**
 * The current time by the time servers: the sample with the shortest round trip counts. Fails when no server answers.
 */
export async function getNtpTime(
  servers: readonly string[],
  sampleCount = 6,
  timeoutMs = 3000,
): Promise<Date> {
  const pendingSamples = Array.from({ length: sampleCount }, (_, index) =>
    takeSamples(servers[index % servers.length]!, timeoutMs),
  );
  const samples = (await Promise.all(pendingSamples)).flat();
  if (samples.length === 0) throw new Error(`no answer from ${servers.join(', ')}`);
  const bestSample = samples.reduce((a, b) => (b.delayMs < a.delayMs ? b : a));
  return new Date(Date.now() + bestSample.offsetMs);
}

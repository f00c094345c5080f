/** Other clocks: a web site whose answers tell the time, and an NTP server on the UDP port of the same number. */
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import type { Peer } from '../server';

/** Seconds between the protocol's epoch, 1900, and ours. */
const NTP_EPOCH_OFFSET = 2_208_988_800;

/** What tests change: how far the clocks are ahead of ours (milliseconds), and how they answer. */
export const clocks = { ahead: 0, status: 200, hang: false, ntpSilent: false };

const getTime = () => Date.now() + clocks.ahead;

function writeTime(packet: Buffer, offset: number): void {
  const time = getTime();
  packet.writeUInt32BE((Math.floor(time / 1000) + NTP_EPOCH_OFFSET) % 2 ** 32, offset);
  packet.writeUInt32BE(Math.floor(((time % 1000) / 1000) * 2 ** 32), offset + 4);
}

function answerTo(request: Buffer): Buffer {
  const answer = Buffer.alloc(48);
  // Version 4, server; stratum 1: has a clock of its own.
  answer.set([0b00_100_100, 1]);
  request.copy(answer, 24, 40, 48);
  writeTime(answer, 32);
  writeTime(answer, 40);
  return answer;
}

export const peer: Peer = {
  name: 'time',
  routes: [
    {
      path: '/clock',
      answer: () => ({
        status: clocks.status,
        hang: clocks.hang,
        headers: { date: new Date(getTime()).toUTCString() },
        body: 'tick',
      }),
    },
  ],
  control: change => Object.assign(clocks, change),
  async start(service) {
    const socket = createSocket('udp4');
    socket.on('message', (request, sender) => {
      if (!clocks.ntpSilent) socket.send(answerTo(request), sender.port, sender.address);
    });
    const { hostname, port } = new URL(service.origin);
    socket.bind(Number(port || 123), hostname);
    await once(socket, 'listening');
    return () => {
      socket.close();
    };
  },
};

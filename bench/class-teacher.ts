/** A class server in a process of its own, whose teacher sends as many signals a second as it is told. */
import { ClassPeer } from '../service/class/class-peer';
import { Service } from '../service/server';
import type { Burst } from './signals';

const TICK = 1;

/** The same for all processes of this machine. */
export const moment = () => Number(process.hrtime.bigint()) / 1e6;

if (process.send) {
  const peer = new ClassPeer();
  const service = await new Service([peer]).start();
  process.send(service.origin);
  process.on('message', ({ room, perSecond, count }: Burst) => {
    const start = moment();
    let sent = 0;
    const timer = setInterval(() => {
      const due = Math.min(count, Math.floor(((moment() - start) * perSecond) / 1000));
      for (; sent < due; sent++) peer.server.room(room).send({ sig_no: 5, data: { n: sent, at: moment() } });
      if (sent === count) clearInterval(timer);
    }, TICK);
  });
}

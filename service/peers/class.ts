/** The class servers and the teacher: signals of a lesson over sockets and HTTP, faults at the press of a switch. */
import { ClassPeer } from '../class/class-peer';

export const peer = new ClassPeer();
export const classServer = peer.server;

import { setDefaultResultOrder } from 'node:dns';

/**
 * Node tries the addresses of a host one after the other, and gives each but the last only 250 ms to connect. Over a slow
 * line that is too short. So an IPv4 address has to be the last: at many homes IPv6 leads nowhere.
 */
setDefaultResultOrder('ipv6first');

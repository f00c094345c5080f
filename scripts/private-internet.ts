/** Runs the script of this process on an internet of its own, where the stand-in has the hosts of a real service. */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installWithApt } from './system-packages';

/** Sets up a network that has only this computer in it, and runs a command there. */
const SET_UP_SCRIPT = `
ip link set lo up
# Nobody in the world has an address of this range. Here all of them lead to the stand-in.
ip addr add 203.0.113.1/24 dev lo
# The browser takes a computer without a network card for offline.
ip link add card type veth peer name cable
# What two browsers send each other directly goes through this address.
ip addr add 198.51.100.1/24 dev card
ip link set card up
ip link set cable up
cp /etc/hosts "$VELMORA_HOSTS_FILE"
mount --bind "$VELMORA_HOSTS_FILE" /etc/hosts
mount --bind /dev/null /etc/resolv.conf
exec "$@"`;

const mayMakeNetworks = process.platform === 'linux' && process.getuid?.() === 0;

export function ensureInternetPrograms(): void {
  if (mayMakeNetworks && !existsSync('/bin/ip')) installWithApt('iproute2');
}

/** Returns the script's exit code, or nothing if this isn't Linux, or the system doesn't allow it. */
export function rerunOnPrivateInternet(): number | undefined {
  if (!mayMakeNetworks) return undefined;
  ensureInternetPrograms();
  const folder = mkdtempSync(join(tmpdir(), 'velmora-internet-'));
  const env = { ...process.env, VELMORA_HOSTS_FILE: join(folder, 'hosts') };
  const run = (stdio: 'ignore' | 'inherit', ...command: string[]) =>
    spawnSync('unshare', ['--net', '--mount', 'sh', '-ec', SET_UP_SCRIPT, 'sh', ...command], { env, stdio })
      .status;
  try {
    if (run('ignore', 'true') !== 0) return undefined;
    return run('inherit', process.execPath, ...process.execArgv, ...process.argv.slice(1)) ?? 1;
  } finally {
    rmSync(folder, { recursive: true });
  }
}

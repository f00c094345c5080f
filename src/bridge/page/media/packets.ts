/** The packets that a piece of a recording is made of (MPEG transport stream). */

/** A packet's length, and the byte with which each begins. */
const PACKET = 188;
const PACKET_START = 0x47;

/** Reads the whole packets of a piece. Undefined when the file is missing, empty or no transport stream. */
export async function readPackets(address: string): Promise<Uint8Array<ArrayBuffer> | undefined> {
  const answer = address ? await fetch(address).catch(() => undefined) : undefined;
  const bytes = answer?.ok && new Uint8Array(await answer.arrayBuffer().catch(() => new ArrayBuffer(0)));
  if (!bytes || bytes.length < PACKET || bytes[0] !== PACKET_START) return undefined;
  return bytes.subarray(0, bytes.length - (bytes.length % PACKET));
}

/** The second on the recording's clock at which a piece begins; not a number where its beginning is damaged. */
export function clockOf(packets: Uint8Array): number {
  const view = new DataView(packets.buffer, packets.byteOffset, packets.byteLength);
  for (let packet = 0; packets[packet] === PACKET_START; packet += PACKET) {
    const hasExtra = packets[packet + 3]! & 0x20 && packets[packet + 4]! > 0;
    if (hasExtra && packets[packet + 5]! & 0x10) return view.getUint32(packet + 6) / 45_000;
  }
  return Number.NaN;
}

/** The stream type of AAC, the only kind of sound in such recordings. */
const SOUND = 0x0f;

/** True also for a piece that doesn't say what it holds: all but a few have sound. */
export function hasSound(packets: Uint8Array): boolean {
  /** Unlike a `DataView`, doesn't throw if a damaged length leads beyond the end. */
  const twoBytesAt = (at: number) => (packets[at]! << 8) | packets[at + 1]!;
  /** An id is in the last 13 bits of two bytes, a length in the last 12. */
  const idAt = (at: number) => twoBytesAt(at) & 0x1fff;
  const lengthAt = (at: number) => twoBytesAt(at) & 0x0fff;
  let programTable: number | undefined;
  let isSilent = false;
  for (let packet = 0; packet < packets.length; packet += PACKET) {
    const id = idAt(packet + 1);
    if (id !== 0 && id !== programTable) continue;
    const hasExtra = packets[packet + 3]! & 0x20;
    const pointer = packet + 4 + (hasExtra ? 1 + packets[packet + 4]! : 0);
    const table = pointer + 1 + packets[pointer]!;
    if (id === 0) programTable = idAt(table + 10);
    else if (streamsOf(table).includes(SOUND)) return true;
    else isSilent = true;
  }
  return !isSilent;

  function streamsOf(table: number): number[] {
    const kinds: number[] = [];
    const end = table + lengthAt(table + 1) - 1;
    for (let at = table + 12 + lengthAt(table + 10); at < end; at += 5 + lengthAt(at + 3))
      kinds.push(packets[at]!);
    return kinds;
  }
}

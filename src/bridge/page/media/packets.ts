/** The packets that a segment of a recording is made of (MPEG transport stream). */

/** In bytes. */
const PACKET_LENGTH = 188;
const START_BYTE = 0x47;

/** Reads the whole packets of a segment. Undefined when the file is missing, empty or no transport stream. */
export async function readPackets(address: string): Promise<Uint8Array<ArrayBuffer> | undefined> {
  const response = address ? await fetch(address).catch(() => undefined) : undefined;
  const bytes = response?.ok && new Uint8Array(await response.arrayBuffer().catch(() => new ArrayBuffer(0)));
  if (!bytes || bytes.length < PACKET_LENGTH || bytes[0] !== START_BYTE) return undefined;
  return bytes.subarray(0, bytes.length - (bytes.length % PACKET_LENGTH));
}

/** The second on the recording's clock at which a segment begins; not a number where its beginning is damaged. */
export function readClockSeconds(packets: Uint8Array): number {
  const view = new DataView(packets.buffer, packets.byteOffset, packets.byteLength);
  for (let packetStart = 0; packets[packetStart] === START_BYTE; packetStart += PACKET_LENGTH) {
    const hasAdaptationField = packets[packetStart + 3]! & 0x20 && packets[packetStart + 4]! > 0;
    if (hasAdaptationField && packets[packetStart + 5]! & 0x10)
      return view.getUint32(packetStart + 6) / 45_000;
  }
  return Number.NaN;
}

/** AAC, the only kind of sound in such recordings. */
const SOUND_STREAM_TYPE = 0x0f;

/** True also for a segment that doesn't say what it holds: all but a few have sound. */
export function hasSound(packets: Uint8Array): boolean {
  /** Unlike a `DataView`, doesn't throw if a damaged length leads beyond the end. */
  const twoBytesAt = (offset: number) => (packets[offset]! << 8) | packets[offset + 1]!;
  /** An id is in the last 13 bits of two bytes, a length in the last 12. */
  const idAt = (offset: number) => twoBytesAt(offset) & 0x1fff;
  const lengthAt = (offset: number) => twoBytesAt(offset) & 0x0fff;
  let programTableId: number | undefined;
  let isSilent = false;
  for (let packetStart = 0; packetStart < packets.length; packetStart += PACKET_LENGTH) {
    const id = idAt(packetStart + 1);
    if (id !== 0 && id !== programTableId) continue;
    const adaptationFlag = packets[packetStart + 3]! & 0x20;
    const pointer = packetStart + 4 + (adaptationFlag ? 1 + packets[packetStart + 4]! : 0);
    const tableStart = pointer + 1 + packets[pointer]!;
    if (id === 0) programTableId = idAt(tableStart + 10);
    else if (streamTypesOf(tableStart).includes(SOUND_STREAM_TYPE)) return true;
    else isSilent = true;
  }
  return !isSilent;

  function streamTypesOf(tableStart: number): number[] {
    const streamTypes: number[] = [];
    const end = tableStart + lengthAt(tableStart + 1) - 1;
    for (
      let offset = tableStart + 12 + lengthAt(tableStart + 10);
      offset < end;
      offset += 5 + lengthAt(offset + 3)
    )
      streamTypes.push(packets[offset]!);
    return streamTypes;
  }
}

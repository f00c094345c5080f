import type { Transferable } from '../types';

export interface ValueCodec {
  /** Throws when a value cannot be copied. The texts belong together; all but the first are long. */
  encode(value: Transferable): string[];
  decode(text: string): Transferable;
}

/**
 * Writes values as JSON in which everything that JSON lacks stands in a record { "$": kind, v: data }. Long texts
 * follow the JSON as they are: scanning a picture letter by letter would hold up all other messages. Pages get this
 * function as text, so it uses nothing but its arguments and what every page has.
 */
export function makeValueCodec(
  toBase64: (bytes: Uint8Array) => string,
  fromBase64: (text: string) => Uint8Array,
): ValueCodec {
  type Tagged = { $: string; v: Transferable };
  const LONG_TEXT_LENGTH = 16 * 1024;
  const TEXTS_MARK = '#';
  /** The long texts of the value in hand, one after the other. */
  let texts: string[] = [];
  let textsLength = 0;
  const { stringify, parse } = JSON;
  const { keys } = Object;
  const { isArray } = Array;
  const { isView } = ArrayBuffer;
  /** "[object Date]": also right for objects that come from another frame. */
  const typeNameOf: (value: object) => string = Function.prototype.call.bind(Object.prototype.toString);

  const refuse = (value: Transferable): never => {
    throw new DOMException(`${String(value).slice(0, 100)} could not be copied.`, 'DataCloneError');
  };

  const packBytes = (value: ArrayBufferView | ArrayBuffer): Tagged => {
    if (!isView(value)) return { $: 'bytes', v: ['ArrayBuffer', packText(toBase64(new Uint8Array(value)))] };
    // The runtime's own subclasses arrive as the plain type.
    const type = value instanceof Uint8Array ? 'Uint8Array' : value.constructor.name;
    const bytes = new Uint8Array(value.buffer as ArrayBuffer, value.byteOffset, value.byteLength);
    return { $: 'bytes', v: [type, packText(toBase64(bytes))] };
  };

  const packText = (value: string): Transferable => {
    if (value.length < LONG_TEXT_LENGTH) return value;
    const start = textsLength;
    textsLength += value.length;
    texts.push(value);
    return { $: 'text', v: [start, textsLength] };
  };

  const packNumber = (value: number): Transferable => {
    if (Object.is(value, -0)) return { $: 'number', v: '-0' };
    return Number.isFinite(value) ? value : { $: 'number', v: `${value}` };
  };

  const packObject = (value: Transferable): Transferable => {
    if (isView(value)) return packBytes(value);
    switch (typeNameOf(value)) {
      case '[object Date]':
        return { $: 'date', v: value.getTime() };
      case '[object ArrayBuffer]':
        return packBytes(value);
      case '[object Error]':
        return { $: 'error', v: [`${value.name}`, `${value.message}`, `${value.stack}`] };
      case '[object RegExp]':
        return { $: 'regexp', v: [value.source, value.flags] };
      case '[object Map]':
        return { $: 'map', v: pack([...value]) };
      case '[object Set]':
        return { $: 'set', v: pack([...value]) };
      default:
        return packMembers(value);
    }
  };

  /** Records that hold nothing special are used as they are: most messages need no copy. */
  const packMembers = (value: Record<string, Transferable>): Transferable => {
    const names = keys(value);
    let copy: Record<string, Transferable> | null = null;
    for (let i = 0; i < names.length; i++) {
      const name = names[i]!;
      const packed = pack(value[name]);
      if (packed !== value[name]) copy ??= copyMembers(value, names.slice(0, i));
      if (copy) setMember(copy, name, packed);
    }
    const isTagged = '$' in value;
    return isTagged ? { $: 'record', v: copy ?? { ...value } } : (copy ?? value);
  };

  const copyMembers = (value: Record<string, Transferable>, names: string[]) => {
    const copy = {};
    for (const name of names) setMember(copy, name, value[name]);
    return copy;
  };

  /** Also right for a member called "__proto__". */
  const setMember = (record: object, name: string, value: Transferable) =>
    Object.defineProperty(record, name, { value, writable: true, enumerable: true, configurable: true });

  const packList = (list: Transferable[]): Transferable[] => {
    let copy: Transferable[] | null = null;
    for (let i = 0; i < list.length; i++) {
      const packed = pack(list[i]);
      if (packed !== list[i] || list[i] === undefined) copy ??= list.slice();
      if (copy) copy[i] = packed;
    }
    return copy ?? list;
  };

  const pack = (value: Transferable): Transferable => {
    switch (typeof value) {
      case 'string':
        return packText(value);
      case 'boolean':
        return value;
      case 'number':
        return packNumber(value);
      case 'undefined':
        return { $: 'absent' };
      case 'bigint':
        return { $: 'bigint', v: `${value}` };
      case 'object':
        if (value === null) return null;
        return isArray(value) ? packList(value) : packObject(value);
      default:
        return refuse(value);
    }
  };

  const unpackBytes = (type: string, text: string): Transferable => {
    const bytes = fromBase64(text);
    if (type === 'Uint8Array') return bytes;
    const buffer = bytes.buffer.slice(bytes.byteOffset, bytes.byteOffset + bytes.byteLength);
    const isViewType = /^((Big)?(Int|Uint)|Float)\d+(Clamped)?Array$|^DataView$/.test(type);
    return isViewType ? new (globalThis as Record<string, Transferable>)[type](buffer) : buffer;
  };

  const unpackTagged = ({ $, v }: Tagged): Transferable => {
    switch ($) {
      case 'absent':
        return undefined;
      case 'date':
        return new Date(v ?? Number.NaN);
      case 'number':
        return Number(v);
      case 'bigint':
        return BigInt(v);
      case 'bytes':
        return unpackBytes(v[0], unpack(v[1]));
      case 'text':
        return texts[0]!.slice(v[0], v[1]);
      case 'error':
        return Object.assign(new Error(v[1]), { name: v[0], stack: v[2] });
      case 'regexp':
        return new RegExp(v[0], v[1]);
      case 'map':
        return new Map(unpack(v));
      case 'set':
        return new Set(unpack(v));
      default:
        return unpackMembers(v);
    }
  };

  const unpackMembers = (record: Record<string, Transferable>): Transferable => {
    const names = keys(record);
    for (let i = 0; i < names.length; i++) {
      const member = record[names[i]!];
      if (typeof member === 'object' && member !== null) setMember(record, names[i]!, unpack(member));
    }
    return record;
  };

  /** Most messages hold nothing that JSON lacks, so that parsing is all they need. */
  const parseAndUnpack = (text: string): Transferable =>
    text.includes('"$"') ? unpack(parse(text)) : parse(text);

  /** Changes the parsed text's own records in place. */
  const unpack = (value: Transferable): Transferable => {
    if (typeof value !== 'object' || value === null) return value;
    if (isArray(value)) {
      for (let i = 0; i < value.length; i++) value[i] = unpack(value[i]);
      return value;
    }
    return typeof value.$ === 'string' ? unpackTagged(value) : unpackMembers(value);
  };

  /**
   * Runs `work` with its own list of long texts, and restores the outer one afterwards: a getter of the value may
   * itself send a message meanwhile.
   */
  const withTexts = <Result>(ownTexts: string[], work: () => Result): Result => {
    const outer = { texts, textsLength };
    texts = ownTexts;
    textsLength = 0;
    try {
      return work();
    } finally {
      ({ texts, textsLength } = outer);
    }
  };

  return {
    encode: value =>
      withTexts([], () => {
        const json = stringify(pack(value));
        return textsLength === 0 ? [json] : [`${TEXTS_MARK}${json.length}${TEXTS_MARK}${json}`, ...texts];
      }),
    decode(text) {
      if (text[0] !== TEXTS_MARK) return parseAndUnpack(text);
      const start = text.indexOf(TEXTS_MARK, 1) + 1;
      const end = start + Number(text.slice(1, start - 1));
      return withTexts([text.slice(end)], () => unpack(parse(text.slice(start, end))));
    },
  };
}

export const valueCodec = makeValueCodec(
  bytes => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  text => new Uint8Array(Buffer.from(text, 'base64')),
);

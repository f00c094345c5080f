/** The vertex attributes of a WebGL program. Their data is uploaded to the graphics card once, bound for each draw. */
import { isDeclaredInSource } from './shader-program';
import type { Gl } from './webgl-context';

type Numbers =
  | Int8Array
  | Uint8Array
  | Uint8ClampedArray
  | Int16Array
  | Uint16Array
  | Int32Array
  | Uint32Array
  | Float32Array;
type NumbersKind = { new (values: readonly number[]): Numbers };

interface AttributeRecord {
  data: readonly number[] | readonly (readonly number[])[] | Numbers;
  type?: NumbersKind;
  size?: number;
  normalize?: boolean;
  stride?: number;
  offset?: number;
}
/** A list for each vertex, a flat list for all of them, or either one with its format. */
export type AttributeData = AttributeRecord['data'] | AttributeRecord;

export interface VertexBuffer {
  buffer: WebGLBuffer;
  /** Numbers per vertex. */
  size: number;
  type: number;
  normalize: boolean;
  stride: number;
  offset: number;
}
export type VertexBuffers = Record<string, VertexBuffer>;

export function createVertexBuffers(gl: Gl, attributes: Record<string, AttributeData>): VertexBuffers {
  const buffers: VertexBuffers = {};
  for (const [name, data] of Object.entries(attributes)) {
    const buffer = gl.createBuffer();
    if (buffer) buffers[name] = fillBuffer(gl, buffer, isRecord(data) ? data : { data });
  }
  return buffers;
}

const isRecord = (data: AttributeData): data is AttributeRecord =>
  !Array.isArray(data) && !ArrayBuffer.isView(data);

function fillBuffer(gl: Gl, buffer: WebGLBuffer, record: AttributeRecord): VertexBuffer {
  const { data, type: Kind = Float32Array, stride = 0, offset = 0 } = record;
  const firstValue = (data as readonly unknown[])[0];
  const numbers = ArrayBuffer.isView(data) ? data : new Kind((data as readonly (number | number[])[]).flat());
  gl.bindBuffer(gl.ARRAY_BUFFER, buffer);
  gl.bufferData(gl.ARRAY_BUFFER, numbers, gl.STATIC_DRAW);
  const size = Array.isArray(firstValue) ? firstValue.length : (record.size ?? 2);
  const isByte = numbers instanceof Int8Array || numbers instanceof Uint8Array;
  return { buffer, size, type: glTypeOf(gl, numbers), normalize: record.normalize ?? isByte, stride, offset };
}

function glTypeOf(gl: Gl, numbers: Numbers): number {
  if (numbers instanceof Int8Array) return gl.BYTE;
  if (numbers instanceof Uint8Array || numbers instanceof Uint8ClampedArray) return gl.UNSIGNED_BYTE;
  if (numbers instanceof Int16Array) return gl.SHORT;
  if (numbers instanceof Uint16Array) return gl.UNSIGNED_SHORT;
  if (numbers instanceof Int32Array) return gl.INT;
  if (numbers instanceof Uint32Array) return gl.UNSIGNED_INT;
  return gl.FLOAT;
}

type Setter = (gl: Gl, location: number, buffer: VertexBuffer) => void;

const setVector = (
  gl: Gl,
  location: number,
  { buffer, size, type, normalize, stride, offset }: VertexBuffer,
) => {
  gl.bindBuffer(gl.ARRAY_BUFFER, buffer);
  gl.enableVertexAttribArray(location);
  gl.vertexAttribPointer(location, size, type, normalize, stride, offset);
};

const NUMBER_BYTES = 4;

/** A matrix attribute takes up one location for each of its columns. */
const createMatrixSetter =
  (columns: number): Setter =>
  (gl, location, { buffer, type, normalize, offset }) => {
    const stride = NUMBER_BYTES * columns * columns;
    gl.bindBuffer(gl.ARRAY_BUFFER, buffer);
    for (let column = 0; column < columns; column++) {
      gl.enableVertexAttribArray(location + column);
      const columnOffset = offset + (column * stride) / columns;
      gl.vertexAttribPointer(location + column, columns, type, normalize, stride, columnOffset);
    }
  };

function setterOf(gl: Gl, type: number): Setter {
  if (type === gl.FLOAT_MAT2) return createMatrixSetter(2);
  if (type === gl.FLOAT_MAT3) return createMatrixSetter(3);
  return type === gl.FLOAT_MAT4 ? createMatrixSetter(4) : setVector;
}

/**
 * Returns a function that binds buffers to the program's attributes by name. Names that the program doesn't have are
 * ignored.
 */
export function createAttributeUpdater(gl: Gl, program: WebGLProgram): (buffers: VertexBuffers) => void {
  const setters: Record<string, (buffer: VertexBuffer) => void> = {};
  const count: number = gl.getProgramParameter(program, gl.ACTIVE_ATTRIBUTES);
  for (let index = 0; index < count; index++) {
    const { name, type } = gl.getActiveAttrib(program, index)!;
    if (!isDeclaredInSource(name)) continue;
    const location = gl.getAttribLocation(program, name);
    const set = setterOf(gl, type);
    setters[name] = buffer => set(gl, location, buffer);
  }
  return buffers => {
    for (const [name, buffer] of Object.entries(buffers)) setters[name]?.(buffer);
  };
}

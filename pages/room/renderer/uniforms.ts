/** Uniforms: values that are the same for a whole draw. */
import type { GlTexture } from './gl-texture';
import { isDeclaredInSource } from './shader-program';
import type { Gl } from './webgl-context';

type NumberList = readonly number[] | Float32Array;
export type UniformValue = number | boolean | NumberList | GlTexture | readonly GlTexture[];
type Setter = (value: UniformValue) => void;
type UniformLocation = WebGLUniformLocation;

/** The end of the WebGL method's name for each type of value: `uniform1f`, `uniform2fv`, ... */
const METHOD_ENDINGS = {
  FLOAT: '1f',
  FLOAT_VEC2: '2fv',
  FLOAT_VEC3: '3fv',
  FLOAT_VEC4: '4fv',
  INT: '1i',
  INT_VEC2: '2iv',
  INT_VEC3: '3iv',
  INT_VEC4: '4iv',
  BOOL: '1i',
  BOOL_VEC2: '2iv',
  BOOL_VEC3: '3iv',
  BOOL_VEC4: '4iv',
  UNSIGNED_INT: '1ui',
  UNSIGNED_INT_VEC2: '2uiv',
  UNSIGNED_INT_VEC3: '3uiv',
  UNSIGNED_INT_VEC4: '4uiv',
  FLOAT_MAT2: 'Matrix2fv',
  FLOAT_MAT3: 'Matrix3fv',
  FLOAT_MAT4: 'Matrix4fv',
  FLOAT_MAT2x3: 'Matrix2x3fv',
  FLOAT_MAT2x4: 'Matrix2x4fv',
  FLOAT_MAT3x2: 'Matrix3x2fv',
  FLOAT_MAT3x4: 'Matrix3x4fv',
  FLOAT_MAT4x2: 'Matrix4x2fv',
  FLOAT_MAT4x3: 'Matrix4x3fv',
} as const;

/** The kind of texture that each kind of sampler reads. */
const SAMPLER_TARGETS = {
  SAMPLER_2D: 'TEXTURE_2D',
  SAMPLER_CUBE: 'TEXTURE_CUBE_MAP',
  SAMPLER_3D: 'TEXTURE_3D',
  SAMPLER_2D_ARRAY: 'TEXTURE_2D_ARRAY',
  SAMPLER_2D_SHADOW: 'TEXTURE_2D',
  SAMPLER_CUBE_SHADOW: 'TEXTURE_CUBE_MAP',
  SAMPLER_2D_ARRAY_SHADOW: 'TEXTURE_2D_ARRAY',
  INT_SAMPLER_2D: 'TEXTURE_2D',
  INT_SAMPLER_3D: 'TEXTURE_3D',
  INT_SAMPLER_CUBE: 'TEXTURE_CUBE_MAP',
  INT_SAMPLER_2D_ARRAY: 'TEXTURE_2D_ARRAY',
  UNSIGNED_INT_SAMPLER_2D: 'TEXTURE_2D',
  UNSIGNED_INT_SAMPLER_3D: 'TEXTURE_3D',
  UNSIGNED_INT_SAMPLER_CUBE: 'TEXTURE_CUBE_MAP',
  UNSIGNED_INT_SAMPLER_2D_ARRAY: 'TEXTURE_2D_ARRAY',
} as const;

/** Returns a function that sets the program's uniforms by name. Names that the program doesn't have are ignored. */
export function createUniformUpdater(
  gl: Gl,
  program: WebGLProgram,
): (values: Record<string, UniformValue>) => void {
  const setters: Record<string, Setter> = {};
  let nextUnit = 0;
  // From the last to the first: this order decides which texture unit each sampler gets.
  for (let index = gl.getProgramParameter(program, gl.ACTIVE_UNIFORMS) - 1; index >= 0; index--) {
    const { name, type, size } = gl.getActiveUniform(program, index)!;
    const location = isDeclaredInSource(name) && gl.getUniformLocation(program, name);
    if (!location) continue;
    const isList = name.endsWith('[0]');
    const uniformName = name.replace(/\[0\]$/, '');
    const samplerType = constantNameOf(gl, SAMPLER_TARGETS, type);
    const valueType = constantNameOf(gl, METHOD_ENDINGS, type);
    if (samplerType) {
      const target = gl[SAMPLER_TARGETS[samplerType]];
      const units = Array.from({ length: isList ? size : 1 }, () => nextUnit++);
      setters[uniformName] = createTextureSetter(gl, location, target, units, isList);
    } else if (valueType)
      setters[uniformName] = createValueSetter(gl, location, METHOD_ENDINGS[valueType], isList);
    else console.error(`unknown type: 0x${type.toString(16)}`);
  }
  return values => {
    for (const [name, value] of Object.entries(values)) setters[name]?.(value);
  };
}

/** WebGL 1 lacks some of the constants; these match no type. */
const constantNameOf = <Names extends object>(gl: Gl, names: Names, type: number) =>
  Object.keys(names).find(name => gl[name as keyof Gl] === type) as keyof Names | undefined;

function createValueSetter(
  gl: Gl,
  location: UniformLocation,
  methodEnding: (typeof METHOD_ENDINGS)[keyof typeof METHOD_ENDINGS],
  isList: boolean,
): Setter {
  const method =
    `uniform${isList && /[fi]$/.test(methodEnding) ? `${methodEnding}v` : methodEnding}` as 'uniform1fv';
  if (methodEnding.startsWith('Matrix')) {
    return value => gl[method as 'uniformMatrix4fv'](location, false, value as NumberList);
  }
  return value => gl[method](location, value as NumberList);
}

function createTextureSetter(
  gl: Gl,
  location: UniformLocation,
  target: number,
  units: readonly number[],
  isList: boolean,
): Setter {
  return value => {
    if (isList) gl.uniform1iv(location, units);
    else gl.uniform1i(location, units[0]!);
    for (const [index, { texture }] of ([value].flat() as GlTexture[]).entries()) {
      gl.activeTexture(gl.TEXTURE0 + units[index]!);
      gl.bindTexture(target, texture);
    }
  };
}

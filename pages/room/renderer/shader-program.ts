/** Compiles and links shaders. If the graphics card refuses one, the error has its reasons. */
import type { Gl } from './webgl-context';

export interface Shaders {
  vertexShader: WebGLShader;
  fragmentShader: WebGLShader;
}

export function compileShaders(gl: Gl, vertexSource: string, fragmentSource: string): Shaders {
  return {
    vertexShader: compile(gl, gl.VERTEX_SHADER, vertexSource),
    fragmentShader: compile(gl, gl.FRAGMENT_SHADER, fragmentSource),
  };
}

function compile(gl: Gl, kind: number, source: string): WebGLShader {
  const shader = gl.createShader(kind);
  if (!shader) throw new Error('Error creating shaders');
  gl.shaderSource(shader, source);
  gl.compileShader(shader);
  if (gl.getShaderParameter(shader, gl.COMPILE_STATUS)) return shader;
  const reason = gl.getShaderInfoLog(shader);
  gl.deleteShader(shader);
  throw new Error(`Error compiling shaders ${reason}`);
}

export function linkProgram(gl: Gl, { vertexShader, fragmentShader }: Shaders): WebGLProgram {
  const program = gl.createProgram();
  if (!program) throw new Error('Error creating shaderPrograms');
  gl.attachShader(program, vertexShader);
  gl.attachShader(program, fragmentShader);
  gl.linkProgram(program);
  if (gl.getProgramParameter(program, gl.LINK_STATUS)) return program;
  throw new Error(`Error initing program${gl.getProgramInfoLog(program)}`);
}

/** Whether a variable is from the shader's source. The browser adds others. */
export const isDeclaredInSource = (name: string): boolean => !/^(web)?gl_/.test(name);

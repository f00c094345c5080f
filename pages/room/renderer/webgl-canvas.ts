import { type FillMode, placeContent } from './fill-mode';
import type { GlProgram } from './gl-program';
import { NamedLogger } from './named-logger';
import { ReplayEmitter } from './replay-emitter';
import { createContext, type DrawingFunctions, Extensions, type Gl } from './webgl-context';

export type Colour = readonly [red: number, green: number, blue: number, alpha: number];

export interface CanvasOptions {
  /** A selector or the element itself; so is the container. */
  $canvas?: string | HTMLCanvasElement;
  $container?: string | Element;
  /** Canvas pixels per CSS pixel. */
  dpr?: number;
  preserveDrawingBuffer?: boolean;
  fill?: FillMode;
  width?: number;
  height?: number;
  backgroundColor?: Colour;
  logger?: Pick<NamedLogger, 'log' | 'error'>;
}
export type CanvasTarget = string | HTMLElement | CanvasOptions;

const BLACK: Colour = [0, 0, 0, 1];
const NO_WEBGL = '浏览器不支持webgl';
const DEFAULTS = { dpr: 1, preserveDrawingBuffer: false, fill: 'none' } as const;

/** One canvas, its drawing context and the programs that draw on it. Emits "error" when something fails. */
export class WebglCanvas extends ReplayEmitter {
  readonly $canvas: HTMLCanvasElement;
  readonly $container: Element | null;
  readonly gl: Gl;
  readonly isWebgl2: boolean;
  readonly extensions: Extensions['loaded'];
  readonly parameters: ReturnType<Extensions['readParameters']>;
  readonly drawing: DrawingFunctions;
  readonly logger: NonNullable<CanvasOptions['logger']> | undefined;
  readonly programs: GlProgram[] = [];
  visible = true;
  currentProgramIndex: number | undefined;
  protected readonly options: CanvasOptions & Required<Omit<CanvasOptions, OptionalOptions>>;

  constructor(target: CanvasTarget, options?: CanvasOptions) {
    super();
    const { canvas, container } = findCanvas(target);
    if (!canvas || !container) this.error('Can not found HTMLCanvasElement');
    const givenOptions = options ?? (isOptions(target) && target.$canvas ? target : {});
    const { width = 0, height = 0 } = canvas?.getBoundingClientRect() ?? {};
    this.options = { width, height, ...DEFAULTS, ...givenOptions };
    const context = this.openContext(canvas);
    if (!canvas || !context) throw new Error(NO_WEBGL);
    this.$canvas = canvas;
    this.$container = container;
    this.gl = context.gl;
    this.isWebgl2 = context.isWebgl2;
    this.setSize(this.options.width, this.options.height);
    const extensions = new Extensions(context.gl, context.isWebgl2);
    this.extensions = extensions.loaded;
    this.drawing = extensions.findDrawingFunctions();
    this.parameters = extensions.readParameters();
    this.logger = this.options.logger ?? NamedLogger.getInstance('@quorv/player2');
    this.logger.log(this.options);
    this.logger.log(`Webgl version: ${context.isWebgl2 ? 'webgl2' : 'webgl1'}`);
    if (this.options.backgroundColor?.length) this.clear(this.options.backgroundColor);
    this.viewport(0, 0, this.options.width, this.options.height);
  }

  private openContext(canvas: HTMLCanvasElement | null) {
    try {
      return createContext(canvas!, this.options.preserveDrawingBuffer);
    } catch {
      this.error(NO_WEBGL);
      return undefined;
    }
  }

  get currentProgram(): GlProgram | undefined {
    return this.programs.find(({ uid }) => uid === this.currentProgramIndex);
  }

  setVisible(visible: boolean): void {
    this.visible = visible;
  }

  clear(colour: Colour = this.options.backgroundColor ?? BLACK): void {
    const { gl } = this;
    gl.clearColor(...colour);
    gl.clearDepth(1);
    gl.clear(gl.COLOR_BUFFER_BIT | gl.DEPTH_BUFFER_BIT);
  }

  /** Sets the resolution only. How large the canvas is on the page, the page's styles decide. */
  setSize(width: number, height: number): void {
    this.$canvas.width = width * this.options.dpr;
    this.$canvas.height = height * this.options.dpr;
    this.clear();
  }

  viewport(x: number, y: number, width: number, height: number): void {
    const { fill, dpr } = this.options;
    const rectangle = placeContent(fill, x, y, { width, height }, this.options);
    this.gl.viewport(rectangle.left, rectangle.bottom, rectangle.width * dpr, rectangle.height * dpr);
  }

  /** Hides what lies behind a nearer surface, and what lies outside the rectangle of `scissor`. */
  _enable(): void {
    this.gl.enable(this.gl.DEPTH_TEST);
    this.gl.enable(this.gl.SCISSOR_TEST);
  }

  scissor(x: number, y: number, width: number, height: number): void {
    this.gl.scissor(x, y, width, height);
  }

  useProgram(program: GlProgram): void {
    this.currentProgramIndex = program.uid;
    if (!this.currentProgram) this.programs.push(program);
    for (const each of this.programs) each.use(this);
  }

  render(program?: GlProgram): void {
    if (!this.visible || !program) return;
    this.useProgram(program);
    program.draw();
  }

  /** Draws again first, because the browser may have cleared the canvas since the last draw. */
  toBlob(type = 'image/png', quality = 1): Promise<Blob | null> {
    this.render(this.currentProgram);
    return new Promise(resolve => this.$canvas.toBlob(resolve, type, quality));
  }

  fullscreen(): void {
    const { $canvas } = this;
    const requestFullscreen = findMethod($canvas, [
      'requestFullscreen',
      'webkitRequestFullScreen',
      'mozRequestFullScreen',
      'msRequestFullscreen',
    ]);
    if (requestFullscreen) requestFullscreen();
    else this.error("This browser doesn't supporter fullscreen");
  }

  exitfullscreen(): void {
    const exitFullscreen = findMethod(document, [
      'exitFullscreen',
      'webkitExitFullscreen',
      'mozCancelFullScreen',
      'msExitFullscreen',
    ]);
    if (exitFullscreen) exitFullscreen();
    else this.error("Exit fullscreen doesn't work");
  }

  destroy(): void {
    this.clear();
    for (const program of this.programs) program.destroy();
    this.programs.length = 0;
  }

  error(...args: unknown[]): void {
    this.logger?.error(...args);
    this.emit('error', ...args);
  }
}

type OptionalOptions = '$canvas' | '$container' | 'backgroundColor' | 'logger';

const isOptions = (target: CanvasTarget): target is CanvasOptions =>
  typeof target === 'object' && !(target instanceof HTMLElement);

const findElement = <Kind extends Element>(target: string | Kind | undefined): Kind | null =>
  typeof target === 'string' ? document.querySelector<Kind>(target) : (target ?? null);

function findCanvas(target: CanvasTarget): { canvas: HTMLCanvasElement | null; container: Element | null } {
  if (typeof target === 'string' || target instanceof HTMLCanvasElement) {
    const canvas = findElement<HTMLCanvasElement>(target);
    return { canvas, container: canvas?.parentElement ?? null };
  }
  const { $canvas, $container }: CanvasOptions = isOptions(target) ? target : { $container: target };
  const canvas = findElement<HTMLCanvasElement>($canvas);
  const container = findElement<Element>($container) ?? canvas?.parentElement ?? null;
  if (canvas || !container) return { canvas, container };
  return { canvas: container.appendChild(document.createElement('canvas')), container };
}

function findMethod(owner: object, names: string[]): (() => unknown) | undefined {
  const methods = owner as Record<string, (() => unknown) | undefined>;
  const name = names.find(candidate => typeof methods[candidate] === 'function');
  return name ? () => methods[name]!() : undefined;
}

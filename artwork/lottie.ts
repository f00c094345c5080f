/**
 * Writes vector animations (Lottie files) from small descriptions: layers, the first on top, each moved by key frames.
 * An animation is a module `name.lottie.ts` whose default export is what `animation` returns; the build puts the
 * finished data in its place, so pages load no code of this folder.
 */

export type Point = readonly [x: number, y: number];
const EASINGS = {
  linear: [0, 0, 1, 1],
  in: [0.5, 0, 0.9, 0.6],
  out: [0.1, 0.6, 0.3, 1],
  soft: [0.4, 0, 0.6, 1],
  /** Goes a little too far and comes back. */
  spring: [0.3, 1.7, 0.5, 1],
} as const;
/** "hold" stands still until the next key. */
export type Easing = keyof typeof EASINGS | 'hold';
/** The value at a frame, and how it goes on to the next one. */
export type Key<Value> = readonly [frame: number, value: Value, easing?: Easing];
/** A value that stands, or moves from key to key. */
export type Motion<Value> = Value | readonly Key<Value>[];

export interface Placing {
  /** Where the layer's anchor lies in the surrounding scene, or in `parent`; the centre when absent. */
  at?: Motion<Point>;
  /** The point of the layer about which it turns and grows; its middle when absent. */
  anchor?: Point;
  /** In percent. */
  scale?: Motion<Point> | Motion<number>;
  /** In degrees, clockwise. */
  turn?: Motion<number>;
  /** In percent. */
  opacity?: Motion<number>;
  /** The frames in which the layer is seen; all when absent. */
  from?: number;
  until?: number;
  /** The element of the page gets this id. */
  id?: string;
  /** The layer moves with this one, which stands in the same list. */
  parent?: Layer;
}
interface TextStyle {
  font: string;
  size: number;
  lineHeight: number;
  /** Each from 0 to 1. */
  color: readonly [red: number, green: number, blue: number];
  outline?: { color: readonly [number, number, number]; width: number };
  /** Longer texts are broken within the box, which begins at the layer's anchor. */
  box?: Point;
}
export type Layer = { placing: Placing; size: Point } & (
  | { kind: 'picture'; address: string }
  | { kind: 'scene'; layers: readonly Layer[] }
  | { kind: 'text'; text: string; style: TextStyle }
  | { kind: 'empty' }
);

/** A drawing: the content of an SVG element of this size. */
export function picture(content: string, size: Point, placing: Placing = {}): Layer {
  const [width, height] = size;
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}">${content.replace(/\s*\n\s*/g, ' ')}</svg>`;
  const address = `data:image/svg+xml;base64,${Buffer.from(svg).toString('base64')}`;
  return { kind: 'picture', address, size, placing };
}
/** A PNG file, stretched to this size. */
export const pixels = (png: Buffer, size: Point, placing: Placing = {}): Layer => ({
  kind: 'picture',
  address: `data:image/png;base64,${png.toString('base64')}`,
  size,
  placing,
});
/** Layers that move as one. */
export const scene = (layers: readonly Layer[], size: Point, placing: Placing = {}): Layer => ({
  kind: 'scene',
  layers,
  size,
  placing,
});
export const text = (content: string, style: TextStyle, placing: Placing): Layer => ({
  kind: 'text',
  text: content,
  style,
  size: [0, 0],
  placing,
});
/** An invisible layer, to be the `parent` of layers that move together. */
export const empty = (placing: Placing): Layer => ({ kind: 'empty', size: [0, 0], placing });

interface Font {
  name: string;
  family: string;
  style: string;
}
export interface Film {
  size: Point;
  /** Frames in a second. */
  rate: number;
  frames: readonly [first: number, end: number];
  fonts?: readonly Font[];
}
type Json = Record<string, unknown>;

export function animation({ size, rate, frames, fonts = [] }: Film, layers: readonly Layer[]) {
  const assets = new Assets(frames[1]);
  return {
    v: '5.12.1',
    fr: rate,
    ip: frames[0],
    op: frames[1],
    w: size[0],
    h: size[1],
    ddd: 0,
    layers: assets.layersToJson(layers, size),
    assets: assets.all,
    fonts: {
      list: fonts.map(({ name, family, style }) => ({
        fName: name,
        fFamily: family,
        fStyle: style,
        ascent: 75,
      })),
    },
    markers: [],
  };
}

/** The pictures and scenes that layers show. Each is stored once, however many layers show it. */
class Assets {
  readonly all: Json[] = [];
  private readonly ids = new Map<string, string>();

  constructor(private readonly endFrame: number) {}

  layersToJson(layers: readonly Layer[], sceneSize: Point): Json[] {
    return layers.map((layer, index) => this.layerToJson(layer, index, layers, sceneSize));
  }

  private layerToJson(layer: Layer, index: number, siblings: readonly Layer[], sceneSize: Point): Json {
    const { placing, size } = layer;
    const parentNumber = placing.parent ? siblings.indexOf(placing.parent) + 1 : undefined;
    if (parentNumber === 0) throw new Error('A layer moves with one of another list');
    return {
      ddd: 0,
      ind: index + 1,
      ln: placing.id,
      parent: parentNumber,
      sr: 1,
      st: 0,
      bm: 0,
      ao: 0,
      ip: placing.from ?? 0,
      op: placing.until ?? this.endFrame,
      ks: transformToJson(placing, size, parentNumber ? placing.parent!.size : sceneSize),
      ...this.contentToJson(layer),
    };
  }

  private contentToJson(layer: Layer): Json {
    if (layer.kind === 'empty') return { ty: 3 };
    if (layer.kind === 'text') return { ty: 5, t: textToJson(layer.text, layer.style) };
    const [w, h] = layer.size;
    if (layer.kind === 'scene') {
      const layers = this.layersToJson(layer.layers, layer.size);
      return { ty: 0, w, h, refId: this.addAsset({ layers }) };
    }
    return { ty: 2, refId: this.addAsset({ w, h, u: '', p: layer.address, e: 1 }) };
  }

  private addAsset(asset: Json): string {
    const contentKey = JSON.stringify(asset);
    const knownId = this.ids.get(contentKey);
    if (knownId) return knownId;
    const id = `part_${this.all.length}`;
    this.ids.set(contentKey, id);
    this.all.push({ id, ...asset });
    return id;
  }
}

function transformToJson(
  { at, anchor, scale = 100, turn = 0, opacity = 100 }: Placing,
  size: Point,
  sceneSize: Point,
) {
  const middle = ([width, height]: Point): Point => [width / 2, height / 2];
  return {
    a: motionToJson(anchor ?? middle(size)),
    p: motionToJson(at ?? middle(sceneSize)),
    s: motionToJson(scale as Motion<Point | number>, value =>
      typeof value === 'number' ? [value, value, 100] : [...value, 100],
    ),
    r: motionToJson(turn),
    o: motionToJson(opacity),
  };
}

const isMoving = <Value>(motion: Motion<Value>): motion is readonly Key<Value>[] =>
  Array.isArray(motion) && Array.isArray(motion[0]);

function motionToJson<Value extends number | Point>(
  motion: Motion<Value>,
  toJson: (value: Value) => unknown = value => value,
): Json {
  if (!isMoving(motion)) return { a: 0, k: toJson(motion) };
  const keys = motion.map(([frame, value, easing = 'soft']) => {
    const s = [toJson(value)].flat();
    if (easing === 'hold') return { t: frame, s, h: 1 };
    const [ox, oy, ix, iy] = EASINGS[easing];
    return { t: frame, s, o: { x: ox, y: oy }, i: { x: ix, y: iy } };
  });
  return { a: 1, k: keys };
}

function textToJson(content: string, { font, size, lineHeight, color, outline, box }: TextStyle): Json {
  const style = {
    s: size,
    f: font,
    t: content,
    ca: 0,
    j: 0,
    tr: 0,
    lh: lineHeight,
    ls: 0,
    fc: color,
    ...(outline && { sc: outline.color, sw: outline.width, of: true }),
    ...(box && { sz: box, ps: [0, 0] }),
  };
  return { d: { k: [{ s: style, t: 0 }] }, p: {}, m: { g: 1, a: { a: 0, k: [0, 0] } }, a: [] };
}

/** Keys that repeat a movement: `values` over and over, one each `step` frames. */
export function repeated<Value>(
  values: readonly Value[],
  { from = 0, until, step }: { from?: number; until: number; step: number },
  easing?: Easing,
): Key<Value>[] {
  const count = Math.floor((until - from) / step) + 1;
  return Array.from({ length: count }, (_, index) => [
    from + index * step,
    values[index % values.length]!,
    easing,
  ]);
}

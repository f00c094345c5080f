import type { Rectangle, Size } from '../types';

export interface SizeLimits {
  min: Size;
  /** 0: no limit. */
  max: Size;
}

const within = (value: number, min: number, max: number): number =>
  Math.max(min, max > 0 ? Math.min(value, max) : value);

export const clampSize = ({ width, height }: Size, { min, max }: SizeLimits): Size => ({
  width: Math.round(within(width, min.width, max.width)),
  height: Math.round(within(height, min.height, max.height)),
});

export const smallerOf = (a: Size, b: Size): Size => ({
  width: Math.min(a.width, b.width),
  height: Math.min(a.height, b.height),
});

export const sameRectangle = (a: Rectangle, b: Rectangle): boolean =>
  a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;

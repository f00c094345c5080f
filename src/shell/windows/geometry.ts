import type { Rectangle, Size } from '../types';

export interface SizeLimits {
  min: Size;
  /** 0: no limit. */
  max: Size;
}

/**
 * Pixels. No screen is larger. Much larger numbers crash the engine with all its windows, and pages may pass any
 * number.
 */
const MAX_SIDE = 8192;

/** A length or place that the engine can take; what is no number counts as 0. */
export const clampPixels = (pixels: number): number =>
  Math.round(Math.min(Math.max(Number(pixels) || 0, -MAX_SIDE), MAX_SIDE));

const clampLength = (value: number, min: number, max: number): number =>
  clampPixels(Math.max(min, max > 0 ? Math.min(value, max) : value));

export const clampSize = ({ width, height }: Size, { min, max }: SizeLimits): Size => ({
  width: clampLength(width, min.width, max.width),
  height: clampLength(height, min.height, max.height),
});

export const smallerOf = (a: Size, b: Size): Size => ({
  width: Math.min(a.width, b.width),
  height: Math.min(a.height, b.height),
});

/** The part of an area that can be seen in a window: one pixel at least. */
export function clipToWindow(area: Rectangle, { width, height }: Size): Rectangle {
  const x = Math.min(Math.max(clampPixels(area.x), 0), Math.max(width - 1, 0));
  const y = Math.min(Math.max(clampPixels(area.y), 0), Math.max(height - 1, 0));
  return {
    x,
    y,
    width: Math.max(Math.min(clampPixels(area.x) + clampPixels(area.width), width) - x, 1),
    height: Math.max(Math.min(clampPixels(area.y) + clampPixels(area.height), height) - y, 1),
  };
}

/** Pixels. A child who sees less of a window's width can't find it, or move it. */
const LEAST_VISIBLE_WIDTH = 120;

/** Whether a part of the window's upper half that is `LEAST_VISIBLE_WIDTH` wide is on the screen. */
export const isInReach = ({ x, y, width, height }: Rectangle, screen: Rectangle): boolean =>
  Math.min(x + width, screen.x + screen.width) - Math.max(x, screen.x) >=
    Math.min(width, LEAST_VISIBLE_WIDTH) &&
  y + height / 2 > screen.y &&
  y < screen.y + screen.height;

export const isSameRectangle = (a: Rectangle, b: Rectangle): boolean =>
  a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;

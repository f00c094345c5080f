/** The overlays of a live classroom, in the order in which they lie upon each other. Each is loaded when it is first shown. */
import type { Component } from 'vue';
import type { CommonUIType } from '../../room/vocabulary/overlays';

type Load = () => Promise<{ default: Component }>;

export const OVERLAYS: Partial<Record<CommonUIType, Load>> = {
  ScreenshotAnimation: () => import('./ScreenshotAnimation.vue'),
};

/** The overlays of a live classroom, in the order in which they lie upon each other. Each is loaded when it is first shown. */
import { type Component, defineAsyncComponent } from 'vue';
import type { CommonUIType } from '../../room/vocabulary/overlays';

const SkillEffect = defineAsyncComponent(() => import('./SkillEffect.vue'));

export const OVERLAYS: Partial<Record<CommonUIType, Component>> = {
  EnergyShow: defineAsyncComponent(() => import('./EnergyShow.vue')),
  ResultFeedback: defineAsyncComponent(() => import('./ResultFeedback.vue')),
  EnhancedFeedback: defineAsyncComponent(() => import('./EnhancedFeedback.vue')),
  HelpCenter: defineAsyncComponent(() => import('./HelpCenter.vue')),
  ScreenshotAnimation: defineAsyncComponent(() => import('./ScreenshotAnimation.vue')),
  CameraUpload: defineAsyncComponent(() => import('./CameraUpload.vue')),
  SinglePraise: defineAsyncComponent(() => import('./SinglePraise.vue')),
  EnhancedPraise: defineAsyncComponent(() => import('./EnhancedPraise.vue')),
  Knockblackboard: SkillEffect,
  BigSkill: SkillEffect,
  AiTips: defineAsyncComponent(() => import('./AiTips.vue')),
};

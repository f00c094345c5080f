/**
 * The overlays of a live classroom, in the order in which they lie upon each other. They are small and come with the page,
 * which shows the first thing that it is handed; animations are loaded when they are first played.
 */
import type { Component } from 'vue';
import type { CommonUIType } from '../../room/vocabulary/overlays';
import AiTips from './AiTips.vue';
import CameraUpload from './CameraUpload.vue';
import EnergyShow from './EnergyShow.vue';
import EnhancedFeedback from './EnhancedFeedback.vue';
import EnhancedPraise from './EnhancedPraise.vue';
import HelpCenter from './HelpCenter.vue';
import ResultFeedback from './ResultFeedback.vue';
import ScreenshotAnimation from './ScreenshotAnimation.vue';
import SinglePraise from './SinglePraise.vue';
import SkillEffect from './SkillEffect.vue';

export const OVERLAYS: Partial<Record<CommonUIType, Component>> = {
  EnergyShow,
  ResultFeedback,
  EnhancedFeedback,
  HelpCenter,
  ScreenshotAnimation,
  CameraUpload,
  SinglePraise,
  EnhancedPraise,
  Knockblackboard: SkillEffect,
  BigSkill: SkillEffect,
  AiTips,
};

/**
 * The overlays of a live classroom, the lowest first. These components are small, so they are part of the page and
 * appear without delay. Animations are loaded when they are first played.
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

/** Developers open an overlay without data by the page's address, as in "common-ui.html#/HelpCenter". */
import type { CommonUIType } from '../../room/vocabulary/overlays';

const ROUTES: Partial<Record<string, CommonUIType>> = {
  '#/HelpCenter': 'HelpCenter',
  '#/EnergyShow': 'EnergyShow',
  '#/ScreenshotAnimation': 'ScreenshotAnimation',
  '#/ResultFeedback': 'ResultFeedback',
  '#/CameraUpload': 'CameraUpload',
  '#/SinglePraise': 'SinglePraise',
  '#/Knockblackboard': 'Knockblackboard',
  '#/BigSkill': 'BigSkill',
  '#/AITip': 'AiTips',
};

/** Any other address leads to the empty page that waits for overlays. */
export function readRoutedType(): CommonUIType | undefined {
  const overlayType = ROUTES[location.hash];
  if (!overlayType && location.hash !== '#/') history.replaceState(null, '', '#/');
  return overlayType;
}

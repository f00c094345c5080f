/** Which component shows an overlay. The waiting screens have none. */
import type { Component } from 'vue';
import Classover from './Classover.vue';
import EnhancedFeedback from './EnhancedFeedback.vue';
import Feedback from './Feedback.vue';
import Menu from './menu/Menu.vue';
import type { OverlayType } from './vocabulary';

interface Overlay {
  component: Component;
  /** Starts again when it is handed over once more. Other overlays that are open only get their new options. */
  restarts?: boolean;
}

export const overlays: Partial<Record<OverlayType, Overlay>> = {
  Feedback: { component: Feedback, restarts: true },
  EnhancedFeedback: { component: EnhancedFeedback, restarts: true },
  Classover: { component: Classover },
  Menu: { component: Menu },
};

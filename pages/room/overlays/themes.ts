/** What overlays need of a lesson's theme. */
import type { SourceType } from '../vocabulary/class-data';

export interface RoomThemes {
  /** The theme's folder; undefined or empty if the lesson has none. */
  getThemePath(sourceType?: SourceType): unknown;
  getCurrencyInfo(): unknown;
  getSkinDialog(): unknown;
  getSkinCameraUpload(): unknown;
  getSkinResultView(): unknown;
  getSkinEnhancedFeedback(): unknown;
  getSkinEnhancedPraise(): unknown;
  /** An animation of the theme; false where it has none. */
  getOuterLottie(request: { name: string; sourceType: SourceType }): Promise<unknown>;
}

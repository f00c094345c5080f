/** The lesson's theme: colours and pictures for the room. Without one the room has its own look. */
import type { DialogSkin } from '../../../src/vocabulary/contracts/overlays';
import { getByPath } from '../../room/data/by-path';
import { toThemeFileAddress } from '../../room/themes/theme-files';
import { type ExecuteOfflineMethod, OfflineExecuteMethod } from '../host';

export class LessonSkin {
  private config: object | undefined;

  constructor(
    private readonly lesson: { getThemeConfig(): { path?: string } | undefined },
    private readonly execute: ExecuteOfflineMethod,
  ) {}

  getThemePath(): string {
    return this.lesson.getThemeConfig()?.path ?? '';
  }

  /** Loads the theme's configuration, which the other methods read. Returns false if the lesson has none. */
  async getSkinConfig(): Promise<object | false> {
    const path = this.getThemePath();
    if (this.config || !path) return this.config ?? false;
    try {
      const config = await this.execute(OfflineExecuteMethod.getOfflineThemeFile, {
        fileName: 'config',
        path,
      });
      if (typeof config === 'object' && config) {
        this.config = config;
        return config;
      }
      console.log('[skin] 没有 config.json 或 json 多一个逗号', config);
    } catch (error) {
      console.log('[skin] getSkinConfig has error ', error);
    }
    return false;
  }

  /** Null where the theme doesn't name it, an empty text where there is no theme. */
  getSkinColor(key: string): unknown {
    return this.config ? getByPath(this.config, key) : '';
  }

  /** Empty where the theme has no colours for dialogs. */
  getDialogSkin(): DialogSkin {
    return Object(this.getSkinColor('dialog') || {});
  }

  /** The picture's address, which a page can load. */
  getSkinImagePath(key: string): string | false {
    const name = this.getSkinColor(key);
    const folder = this.getThemePath();
    return name && folder ? toThemeFileAddress(folder, `${name}.png`) : false;
  }
}

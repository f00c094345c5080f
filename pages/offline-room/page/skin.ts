/** The lesson's theme: colours and pictures for the room. Without one the room has its own look. */
import { getByPath } from '../../room/data/by-path';
import { fileAddress } from '../../room/themes/theme-files';
import { type SourceType, sourceType } from '../../room/vocabulary/class-data';
import { type ExecuteOfflineMethod, OfflineExecuteMethod } from '../host';

const { skinInClass, skinDownload } = sourceType;

export interface DialogSkin {
  positiveBtnColor: string;
  positiveBtnPressedColor: string;
  positiveBtnTextColor: string;
  nativeBtnTextColor: string;
  hasProblemBgColor: string;
}
const NO_DIALOG_SKIN: DialogSkin = {
  positiveBtnColor: '',
  positiveBtnPressedColor: '',
  positiveBtnTextColor: '',
  nativeBtnTextColor: '',
  hasProblemBgColor: '',
};

export class LessonSkin {
  private readonly skinCache = new Map<SourceType, object>();

  constructor(
    private readonly lesson: { getThemeConfig(): { path?: string } | undefined },
    private readonly execute: ExecuteOfflineMethod,
  ) {}

  getThemePath(): string {
    return this.lesson.getThemeConfig()?.path ?? '';
  }

  /** Loads the theme's configuration, which the other methods read. Answers false if the lesson has none. */
  async getSkinConfig(kind: SourceType = skinInClass): Promise<object | false> {
    const known = this.skinCache.get(kind);
    const path = this.getThemePath();
    if (known || !path) return known ?? false;
    try {
      const config = await this.execute(OfflineExecuteMethod.getOfflineThemeFile, {
        fileName: 'config',
        path,
      });
      if (typeof config === 'object' && config) {
        this.skinCache.set(kind, config);
        return config;
      }
      console.log('[skin] 没有 config.json 或 json 多一个逗号', config);
    } catch (error) {
      console.log('[skin] getSkinConfig has error ', error);
    }
    return false;
  }

  /** Null where the theme doesn't name it, an empty text where there is no theme. */
  getSkinColor(key: string, kind: SourceType = skinInClass): unknown {
    const config = this.skinCache.get(kind);
    return config ? getByPath(config, key) : '';
  }

  /** The picture's address, which a page can load. */
  getSkinImagePath(key: string, kind: SourceType = skinInClass): string | false {
    const name = this.getSkinColor(key, kind);
    const folder = this.getThemePath();
    return name && folder ? fileAddress(folder, `${name}.png`) : false;
  }

  /** Always the room's own look at present: nothing loads the configuration of `skinDownload`. */
  getDialogSkin(): DialogSkin {
    return (this.getSkinColor('dialog', skinDownload) as DialogSkin) || NO_DIALOG_SKIN;
  }
}

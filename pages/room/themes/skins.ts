/** What a theme gives to each kind of view: its whole record, or the client's own look. */
import { RoomLogger } from '../kernel/logger';
import { InteractionCardId, type SourceType, sourceType } from '../vocabulary/class-data';
import { CurrencySkinKey, DownloadSkinKey, InClassSkinKey } from './skin-keys';
import { ThemeStore } from './theme-store';

export const CurrencyType = { xuefen: 1, second: 2 } as const;

type Skin = Record<string, unknown>;

const log = (...values: unknown[]) => RoomLogger.info('pages', ...values);
const createEmptySkin = (...members: string[]): Skin =>
  Object.fromEntries(members.map(member => [member, '']));

const { skinInClass, skinDownload, skinInClassCurrency } = sourceType;

const DIALOG_SKIN: Skin = {
  positiveBtnColor: '#ffe052',
  positiveBtnPressedColor: '#FFC35A',
  positiveBtnTextColor: '#593929',
  nativeBtnTextColor: '#593929',
  hasProblemBgColor: '',
};
const CAMERA_SKIN = createEmptySkin(
  'cameraImage',
  'retryBtnBgColor',
  'retryBtnShadowColor',
  'retryBtnTextColor',
  'submitBtnBgColor',
  'submitBtnShadowColor',
  'submitBtnTextColor',
);
const RESULT_SKIN = createEmptySkin(
  'rightLot',
  'wrongLot',
  'noJoinLot',
  'activeLot',
  'rightBackLot',
  'wrongBackLot',
  'noJoinBackLot',
  'activeBackLot',
  'currency',
);
const FEEDBACK_SKIN = createEmptySkin(
  'right',
  'wrong',
  'join',
  'noJoin',
  'join_1',
  'noJoin_1',
  'keepTrying',
  'reward',
  'label_1',
  'label_2',
  'label_3',
  'label_4',
  'digital_right',
  'digital_wrong',
  'currency',
);
const DEFAULT_CURRENCY: Skin = {
  currencyType: CurrencyType.xuefen,
  currencyName: '学分',
  logo: { currencyImg: '' },
};

interface Card {
  key: string;
  defaultSkin: Skin;
  pictureNames?: readonly string[];
  title?: string;
}
/** The cards that have a look of their own. */
const CARDS: Readonly<Record<number, Card>> = {
  [InteractionCardId.YesNoCard]: {
    key: InClassSkinKey.yesNoCard,
    defaultSkin: createEmptySkin(
      'yesNoCardBgColor',
      'yesNoCardYesTextColor',
      'yesNoCardNoTextColor',
      'yesNoCardYesImg',
      'yesNoCardNoImg',
    ),
    pictureNames: ['yesNoCardYesImg', 'yesNoCardNoImg'],
  },
  [InteractionCardId.FillBlankCard]: {
    key: InClassSkinKey.fillBlank,
    defaultSkin: createEmptySkin(
      'fillBlankBgColor',
      'fillBlankKeyBoardBgColor',
      'fillBlankSubmitNormalBgColor',
      'fillBlankSubmitLightBgColor',
      'fillBlankSubmitDisableBgColor',
      'fillBlankSubmitFontColor',
      'fillBlankNumBgColor',
      'fillBlankNumBgLightColor',
    ),
  },
  [InteractionCardId.SelectCard]: {
    key: InClassSkinKey.selectCard,
    defaultSkin: createEmptySkin(
      'selectCardBgColor',
      'selectSubmitNormalImg',
      'selectSubmitLightImg',
      'selectSubmitDisableImg',
      'selectSubmitCornerColor',
      'selectCardNoSelectColor',
      'selectCardSelectColor',
      'selectCardCornerColor',
      'selectCardSubmitFontColor',
    ),
    pictureNames: ['selectSubmitNormalImg', 'selectSubmitLightImg', 'selectSubmitDisableImg'],
  },
  [InteractionCardId.VoteResult]: {
    key: InClassSkinKey.voteResult,
    defaultSkin: createEmptySkin('voteResultBgColor'),
  },
  [InteractionCardId.Micline]: {
    key: InClassSkinKey.audioLinkMic,
    defaultSkin: createEmptySkin(
      'audioLinkMicBgColor',
      'audioLinkMicTextColor',
      'audioLinkMicTextDisableColor',
      'audioLinkMicBtnNormalBgColor',
      'audioLinkMicBtnDisableBgColor',
    ),
    title: '语音连麦',
  },
  [InteractionCardId.SubjectiveCard]: {
    key: InClassSkinKey.subjectiveCard,
    defaultSkin: createEmptySkin(
      'bgColor',
      'cameraTextColor',
      'pcSubmitNormalImg',
      'pcSubmitPressedImg',
      'pcSubmitDisableImg',
      'cameraImg',
    ),
    pictureNames: ['pcSubmitNormalImg', 'pcSubmitPressedImg', 'pcSubmitDisableImg', 'cameraImg'],
    title: '拍照主观卡',
  },
};
/** Cards that look like the one with answers to select. */
const CARDS_LIKE_SELECT: readonly unknown[] = [InteractionCardId.VoteCard, InteractionCardId.JIANTIKU];

export class SkinThemeStore extends ThemeStore {
  /** Each record is built once in a page's life. */
  private readonly cache = new Map<string | number, Skin>();

  getSkinDialog(): Skin {
    return this.getCachedSkin('dialog', () =>
      this.readThemeSkin(DownloadSkinKey.dialog, skinDownload, DIALOG_SKIN),
    );
  }

  getSkinCameraUpload(): Skin {
    return this.getSkinIfAllowed('camera', CAMERA_SKIN, () => {
      const skin = this.readThemeSkin(InClassSkinKey.basePhoto, skinInClass, CAMERA_SKIN);
      return { ...skin, cameraImage: this.toPictureAddress(skin.cameraImage) };
    });
  }

  getSkinResultView(): Skin {
    return this.getSkinIfAllowed('result', RESULT_SKIN, () => ({
      ...this.readThemeSkin(InClassSkinKey.resultView, skinInClass, RESULT_SKIN),
      currency: this.getCurrencyImg(),
    }));
  }

  getSkinEnhancedFeedback(): Skin {
    return this.getSkinIfAllowed('feedback', FEEDBACK_SKIN, () => ({
      ...this.readThemeSkin(InClassSkinKey.feedback, skinInClass, FEEDBACK_SKIN),
      currency: this.getFeedbackCurrencyPath(),
    }));
  }

  getSkinEnhancedPraise(): Skin {
    const defaultSkin = { flower: '' };
    return this.getSkinIfAllowed('praise', defaultSkin, () =>
      this.readThemeSkin(InClassSkinKey.praise, skinInClass, defaultSkin),
    );
  }

  /** The folder of the animated currency. */
  getFeedbackCurrencyPath(): string {
    const name = this.getConfigValue(
      CurrencySkinKey.commonCurrencyView.interactionDialogCurrencyLot,
      skinInClassCurrency,
    );
    const folder = this.getThemePath(skinInClassCurrency);
    return name && folder ? `${folder}/${name}` : '';
  }

  getInteractSkin(id?: number | string | null): Skin {
    if (!this.canUseSkin() || id === undefined || id === null || id === '') return {};
    if (id === InteractionCardId.Micline) log('[skin] getInteractSkin 语音连麦 pid = 0');
    if (!this.getThemePath(skinInClass)) {
      log('[skin] getInteractSkin 当前课程未配置 theme');
      return {};
    }
    const cardId = CARDS_LIKE_SELECT.includes(Number(id)) ? InteractionCardId.SelectCard : Number(id);
    const card = CARDS[cardId];
    if (!card) {
      log('[skin] getInteractSkin the pid no skin config');
      return {};
    }
    return this.getCachedSkin(cardId, () => this.createCardSkin(card));
  }

  getCurrencyInfo(): Skin {
    if (!this.getSwitchCurrency()) return DEFAULT_CURRENCY;
    return this.getCachedSkin('currency', () => {
      const currency = this.getPreloadingData()?.currency as Skin | undefined;
      const isConfigured = typeof currency === 'object' && currency && Object.keys(currency).length > 0;
      log('[skin] 学分配置信息', isConfigured ? currency : DEFAULT_CURRENCY);
      return isConfigured ? currency : DEFAULT_CURRENCY;
    });
  }

  getCurrentName(): string {
    return (this.getCurrencyInfo().currencyName as string) || '学分';
  }

  getCurrencyType(): number {
    return (this.getCurrencyInfo().currencyType as number) || CurrencyType.xuefen;
  }

  getCurrencyImg = () => this.findCurrencyPicture('normalCurrencyImg');
  getCurrencyImg40 = () => this.findCurrencyPicture('normalCurrencyImg40');
  getCurrencyImg80 = () => this.findCurrencyPicture('normalCurrencyImg80');

  skinSwitch(): boolean | null {
    return this.getSwitchCurrency();
  }

  private findCurrencyPicture(name: keyof typeof CurrencySkinKey.commonCurrencyView): string {
    const key = CurrencySkinKey.commonCurrencyView[name];
    return (this.getSwitchCurrency() && this.getImage(key, skinInClassCurrency)) || '';
  }

  private createCardSkin({ key, defaultSkin, pictureNames = [], title }: Card): Skin {
    if (title) log(`[skin] 获取-${title}`);
    const themeSkin = this.readThemeSkin(key, skinInClass, defaultSkin);
    const addresses = pictureNames.map(name => [name, this.toPictureAddress(themeSkin[name])]);
    const completeSkin = { ...themeSkin, ...Object.fromEntries(addresses) };
    log('[skin] getInteractSkin 从 config 读取配置 v2', completeSkin);
    return completeSkin;
  }

  private toPictureAddress(name: unknown): string {
    const folder = this.getThemePath(skinInClass);
    return name && folder ? this.getImgPath(folder, String(name)) : '';
  }

  /** A theme's record takes the place of the client's own, whole. */
  private readThemeSkin(key: string, type: SourceType, defaultSkin: Skin): Skin {
    return (this.getConfigValue(key, type) as Skin) || defaultSkin;
  }

  private getSkinIfAllowed(name: string, defaultSkin: Skin, build: () => Skin): Skin {
    return this.canUseSkin() ? this.getCachedSkin(name, build) : defaultSkin;
  }

  private getCachedSkin(name: string | number, build: () => Skin): Skin {
    const skin = this.cache.get(name) ?? build();
    this.cache.set(name, skin);
    return skin;
  }
}

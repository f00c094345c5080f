/** The dialogs that an overlay page has open. */
import { MODAL_TYPE } from '../../../src/vocabulary/views';

export interface DialogSettings {
  type?: number;
  componentName?: string;
  title?: string;
  msg?: string;
  left?: boolean;
  hasTitleImg?: boolean;
  skin?: Record<string, string>;
  [setting: string]: unknown;
}
export interface OpenDialog {
  componentName?: string;
  close(): void;
}
/** Puts a dialog into the page: the common one, or the one with a picture. */
export type MountDialog = (kind: 'common' | 'image', settings: DialogSettings) => OpenDialog;

const DEFAULTS: DialogSettings = {
  title: '提示',
  msg: '',
  left: false,
  hasTitleImg: true,
  skin: {
    positiveBtnColor: '',
    positiveBtnPressedColor: '',
    positiveBtnTextColor: '',
    nativeBtnTextColor: '',
    hasProblemBgColor: '',
  },
};

export class OpenDialogs {
  private openDialogs: OpenDialog[] = [];

  constructor(private readonly mount: MountDialog) {}

  openOverlayDialog(options: DialogSettings): OpenDialog {
    const kind = options.type === MODAL_TYPE.ImgDialog ? 'image' : 'common';
    const dialog = this.mount(kind, { ...DEFAULTS, ...options });
    this.openDialogs.push(dialog);
    return dialog;
  }

  /** Closes the dialogs of this name; without one, all. Returns the name if a dialog of it was open. */
  closeOverlayDialog(componentName?: string): string | undefined {
    if (this.openDialogs.length === 0) return undefined;
    const hasName = (dialog: OpenDialog) => !componentName || dialog.componentName === componentName;
    const dialogsToClose = this.openDialogs.filter(hasName);
    this.openDialogs = this.openDialogs.filter(dialog => !hasName(dialog));
    for (const dialog of dialogsToClose) dialog.close();
    if (!componentName) return undefined;
    return dialogsToClose.length > 0 ? componentName : '';
  }
}

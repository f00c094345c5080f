/** A question or notice that a page shows over itself, or over one of its elements. */
import { type App, createApp, reactive } from 'vue';
import PageDialog from './PageDialog.vue';

/** 2 asks whether to leave, 3 closes by itself, 4 has a content of its own and nothing else. */
export type DialogKind = 1 | 2 | 3 | 4;

export interface DialogButton {
  text: string;
  className?: string;
  fn?: (event: MouseEvent) => void;
}

/** Texts may hold simple markup. */
export interface PageDialogOptions {
  /** An element or a selector; without it the dialog covers the page. */
  container?: Element | string;
  mainContent?: string | (() => string);
  /** "%d" stands for the seconds that are left. */
  subContent?: string;
  className?: string;
  type?: DialogKind;
  onBtn?: DialogButton[];
  content?: string;
  /** Seconds. */
  duration?: number;
  /** Closes by itself, of whatever kind it is. */
  autoTime?: boolean;
  hasCloseBtn?: boolean;
  hasLayer?: boolean;
  /** Called when the cross is pressed, instead of closing the dialog; also called at the end of the countdown. */
  closeCallback?: (event?: Event) => void;
  zIndex?: number;
}

export interface DialogState {
  isShown: boolean;
  mainContent: string;
  subContent: string;
  secondsLeft: number;
}

const DEFAULT_SECONDS = 3;

/** Made once, shown and hidden as often as it is needed. Its name comes from the service's older pages. */
export class Dialogv2 {
  private readonly state = reactive<DialogState>({
    isShown: false,
    mainContent: '',
    subContent: '',
    secondsLeft: 0,
  });
  private app: App | undefined;
  private previousFocus: HTMLElement | null = null;
  private countdown: ReturnType<typeof setInterval> | undefined;

  constructor(private readonly options: PageDialogOptions = {}) {}

  get isShown(): boolean {
    return this.state.isShown;
  }

  private get durationSeconds(): number {
    const { duration } = this.options;
    return Math.trunc(typeof duration === 'number' ? duration : DEFAULT_SECONDS);
  }

  show(): void {
    const { mainContent = '', subContent = '', type, autoTime } = this.options;
    this.state.mainContent = typeof mainContent === 'function' ? mainContent() : mainContent;
    this.state.subContent = subContent;
    this.state.secondsLeft = this.durationSeconds;
    this.app ??= this.mount();
    if (!this.state.isShown) this.previousFocus = document.activeElement as HTMLElement | null;
    this.state.isShown = true;
    clearInterval(this.countdown);
    if (type === 3 || autoTime) this.countdown = setInterval(() => this.tick(), 1000);
  }

  hide(): void {
    clearInterval(this.countdown);
    // The focus may be elsewhere by now, such as in a text that the student is typing.
    if (!this.state.isShown) return;
    this.state.isShown = false;
    this.previousFocus?.focus();
  }

  /** Changes texts until the dialog is shown again. A text that it was made without can't be added. */
  changeContent(texts: { mainContent?: string; subContent?: string }): void {
    if (!this.app) return;
    if (this.state.mainContent && texts.mainContent) this.state.mainContent = texts.mainContent;
    if (this.state.subContent && texts.subContent) this.state.subContent = texts.subContent;
  }

  private tick(): void {
    if (this.state.secondsLeft > 0) this.state.secondsLeft -= 1;
    if (this.state.secondsLeft !== 0) return;
    this.options.closeCallback?.();
    this.hide();
  }

  private mount(): App {
    const { container = document.body, closeCallback } = this.options;
    const parent = typeof container === 'string' ? document.querySelector(container) : container;
    const element = document.createElement('section');
    parent!.append(element);
    const close = (event: Event) => (closeCallback ? closeCallback(event) : this.hide());
    const app = createApp(PageDialog, { options: this.options, state: this.state, close });
    app.mount(element);
    return app;
  }
}

/** Covers the page with the service's own error page, which posts a message when the student has pressed its button. */
export interface PromptOptions {
  class?: number;
  btnText?: string;
  errorText?: string;
  /** Called when the student has pressed the button. Without it the page is reloaded. */
  handler?(): void;
  [more: string]: unknown;
}

const FRAME_ID = 'strong_prompt';

export class StrongPrompt {
  private readonly handlers = new Map<string, () => void>();
  private count = 0;

  constructor(private readonly errorPage: string) {
    // Undefined where a server renders the page.
    globalThis.addEventListener?.('message', ({ data, origin }) => {
      if (origin === new URL(errorPage).origin && /^strong_prompt_\d+$/.test(data)) this.answer(data);
    });
  }

  showPrompt({ handler = () => location.reload(), ...given }: PromptOptions = {}): void {
    const eventName = `strong_prompt_${this.count++}`;
    this.handlers.set(eventName, handler);
    const texts = { class: 1, btnText: '重试', errorText: '网络异常，请重试～', ...given };
    const query = Object.entries({ origin: location.origin, eventName, ...texts })
      .map(([name, value]) => `${name}=${encodeURIComponent(String(value))}`)
      .join('&');
    document.getElementById(FRAME_ID)?.remove();
    const frame = document.createElement('iframe');
    frame.id = FRAME_ID;
    frame.src = `${this.errorPage}?${query}`;
    frame.style.cssText = 'position:fixed;top:0;left:0;width:100%;height:100%;border:0;z-index:9999';
    document.body.append(frame);
  }

  private answer(eventName: string): void {
    document.getElementById(FRAME_ID)?.remove();
    const handler = this.handlers.get(eventName);
    this.handlers.delete(eventName);
    handler?.();
  }
}

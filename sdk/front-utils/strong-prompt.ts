/** Covers the page with the service's own error page, which posts a message when the student has pressed its button. */
export interface PromptOptions {
  class?: number;
  btnText?: string;
  errorText?: string;
  /** Called when the student has pressed the button. Without it the page is reloaded. */
  handler?(): void;
  [more: string]: unknown;
}

export class StrongPrompt {
  private readonly handlers = new Map<string, () => void>();
  private count = 0;
  private elements: HTMLElement[] = [];

  constructor(private readonly errorPageUrl: string) {
    // Undefined where a server renders the page.
    globalThis.addEventListener?.('message', ({ data, origin }) => {
      if (origin === new URL(errorPageUrl).origin && /^strong_prompt_\d+$/.test(data))
        this.handleButton(data);
    });
  }

  showPrompt({ handler = () => location.reload(), ...options }: PromptOptions = {}): void {
    const eventName = `strong_prompt_${this.count++}`;
    this.handlers.set(eventName, handler);
    const texts = { class: 1, btnText: '重试', errorText: '网络异常，请重试～', ...options };
    const query = Object.entries({ origin: location.origin, eventName, ...texts })
      .map(([name, value]) => `${name}=${encodeURIComponent(String(value))}`)
      .join('&');
    this.close();
    const frame = document.createElement('iframe');
    frame.id = 'strong_prompt';
    frame.src = `${this.errorPageUrl}?${query}`;
    frame.style.cssText = 'position:fixed;top:0;left:0;width:100%;height:100%;border:0;z-index:9999';
    // Leads back to the page if the error page doesn't load, as without a network.
    const closeButton = document.createElement('button');
    closeButton.textContent = '✕';
    closeButton.setAttribute('aria-label', '关闭');
    closeButton.style.cssText =
      'position:fixed;top:24px;right:24px;width:40px;height:40px;padding:0;border:0;border-radius:50%;' +
      'z-index:9999;font-size:20px;color:#fff;background:#555';
    closeButton.addEventListener('click', () => this.close());
    this.elements = [frame, closeButton];
    document.body.append(...this.elements);
  }

  private close(): void {
    for (const element of this.elements.splice(0)) element.remove();
  }

  private handleButton(eventName: string): void {
    this.close();
    const handler = this.handlers.get(eventName);
    this.handlers.delete(eventName);
    handler?.();
  }
}

/** A hint that points at one of the page's buttons. */
import { toPlainHtml } from '../../kit/plain-html';
import './widgets.css';

interface BubbleOptions {
  host: Element | string;
  /** May hold simple markup. */
  text: string;
  /** Milliseconds. */
  duration?: number;
  type?: 'live' | 'playback';
}

/** Between the button and the hint. */
const GAPS_PX = { live: 13, playback: 29 };
const HALF_ARROW_PX = 6;

export class Bubble {
  private readonly element = document.createElement('p');
  private readonly durationMs: number;
  private hideTimer: ReturnType<typeof setTimeout> | undefined;

  constructor({ host, text, duration = 3000, type = 'live' }: BubbleOptions) {
    const target = typeof host === 'string' ? document.querySelector(host) : host;
    if (!target) {
      console.error('invalid host');
      throw new Error('invalid host');
    }
    this.durationMs = duration;
    const { right, top, width } = target.getBoundingClientRect();
    const { element } = this;
    element.className = 'win-bubble';
    element.innerHTML = toPlainHtml(text);
    element.style.right = `${innerWidth - right}px`;
    element.style.bottom = `${innerHeight - top + GAPS_PX[type]}px`;
    element.style.setProperty('--arrow', `${width / 2 - HALF_ARROW_PX}px`);
    document.body.append(element);
  }

  show(): void {
    this.element.classList.add('bubble-fade');
    clearTimeout(this.hideTimer);
    this.hideTimer = setTimeout(() => this.hide(), this.durationMs);
  }

  hide(): void {
    this.element.classList.remove('bubble-fade');
  }
}

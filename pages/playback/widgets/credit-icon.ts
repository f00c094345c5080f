/** The coin with which the class pays for a right answer. */
import './widgets.css';

const COIN_SOUND = '/static/win-common/widget/components/credit-icon/resource/coin.mp3';
const JUMP_MS = 2000;
const BETWEEN_LIGHTS_MS = 4000;
const LIGHT_MS = 1000;

const timers = new Set<ReturnType<typeof setTimeout>>();
const schedule = (callback: () => void, delayMs: number) => void timers.add(setTimeout(callback, delayMs));

function stopAnimations(): void {
  for (const timer of timers) clearTimeout(timer);
  timers.clear();
}

/** Finds an element. If it has gone, the animations of all coins end. */
function findElement(target: Element | string): Element | null {
  const element = typeof target === 'string' ? document.querySelector(target) : target;
  if (!element) {
    stopAnimations();
    console.warn('selector is not valid');
  }
  return element;
}

export function showCreditIcon(target: Element | string, score: number, animate?: boolean): void {
  stopAnimations();
  const container = findElement(target);
  if (!container) return;
  const icon = document.createElement('i');
  icon.className = animate ? 'credit-icon jump' : 'credit-icon';
  const label = document.createElement('span');
  label.className = 'credit-score';
  label.textContent = `x${score}`;
  container.replaceChildren(icon, label);
  if (animate) new Audio(COIN_SOUND).play().catch(error => console.warn('coin', error.message));
  schedule(() => {
    label.classList.add('shown');
    loopHighLight(icon);
  }, JUMP_MS);
}

export function loopHighLight(target: Element | string, delaySeconds = 0): void {
  const highlight = () => {
    const icon = findElement(target);
    if (!icon) return;
    icon.classList.add('high-light');
    schedule(() => icon.classList.remove('high-light'), LIGHT_MS);
    schedule(highlight, BETWEEN_LIGHTS_MS);
  };
  if (delaySeconds > 0) schedule(highlight, delaySeconds * 1000);
  else highlight();
}

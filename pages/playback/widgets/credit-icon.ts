/** The coin with which the class pays for a right answer. */
import './widgets.css';

const COIN_SOUND = '/static/win-common/widget/components/credit-icon/resource/coin.mp3';
/** Milliseconds. */
const JUMP = 2000;
const BETWEEN_LIGHTS = 4000;
const LIGHT = 1000;

const timers = new Set<ReturnType<typeof setTimeout>>();
const later = (act: () => void, delay: number) => void timers.add(setTimeout(act, delay));

function stop(): void {
  for (const timer of timers) clearTimeout(timer);
  timers.clear();
}

/** Finds an element. If it has gone, the animations of all coins end. */
function find(target: Element | string): Element | null {
  const found = typeof target === 'string' ? document.querySelector(target) : target;
  if (!found) {
    stop();
    console.warn('selector is not valid');
  }
  return found;
}

export function showCreditIcon(target: Element | string, score: number, animate?: boolean): void {
  stop();
  const place = find(target);
  if (!place) return;
  const icon = document.createElement('i');
  icon.className = animate ? 'credit-icon jump' : 'credit-icon';
  const number = document.createElement('span');
  number.className = 'credit-score';
  number.textContent = `x${score}`;
  place.replaceChildren(icon, number);
  if (animate) new Audio(COIN_SOUND).play().catch(error => console.warn('coin', error.message));
  later(() => {
    number.classList.add('shown');
    loopHighLight(icon);
  }, JUMP);
}

export function loopHighLight(target: Element | string, delaySeconds = 0): void {
  const light = () => {
    const icon = find(target);
    if (!icon) return;
    icon.classList.add('high-light');
    later(() => icon.classList.remove('high-light'), LIGHT);
    later(light, BETWEEN_LIGHTS);
  };
  if (delaySeconds > 0) later(light, delaySeconds * 1000);
  else light();
}

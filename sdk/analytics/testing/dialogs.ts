/** What a tester sees on the page itself. */
const BADGE_CLASS = 'tool-test-status';

export const showMsg = (text: string): void => alert(text);

export function showBadge(): void {
  if (document.querySelector(`.${BADGE_CLASS}`)) return;
  const badge = document.createElement('div');
  badge.className = BADGE_CLASS;
  badge.textContent = '测试中...';
  badge.style.cssText =
    'position:fixed;top:8px;right:8px;z-index:2147483647;padding:4px 10px;border-radius:12px;' +
    'background:#d4380d;color:#fff;font:14px sans-serif;pointer-events:none';
  document.body.append(badge);
}

export const removeBadge = (): void => document.querySelector(`.${BADGE_CLASS}`)?.remove();

/** Keeps the student in the page: going back leads to the same address again. */
export function handleHistory(): void {
  const stay = () => history.pushState(null, '', location.href);
  console.log('[handleHistory]:', location.href);
  stay();
  addEventListener('popstate', () => {
    console.log('[handleHistory]:走进了历史', history.length, location.href);
    stay();
  });
}

/**
 * Plays the app on a phone that shows the page: it takes messages, sees which addresses hidden frames ask for, and
 * answers by the page's globals.
 */
interface AppPage {
  asked: unknown[];
  QELJSBridge?: { postMessage(text: string): void };
  __jsBridge?: { callback(answer: object): void };
  [reply: string]: unknown;
}
const page = globalThis as unknown as AppPage;
const ANSWERS: Record<string, object> = {
  core_isLogin: { isLogin: 1 },
  core_getStorage: { callResult: false },
  getuserinfo: { name: 'Lin' },
};
const answerToMessage = (action: string) =>
  action in ANSWERS ? { code: 200, data: ANSWERS[action] } : { code: 404 };
/** Apps that don't take messages answer actions that begin with `core_` with the data alone. */
const answerToAddress = (action: string) =>
  action.startsWith('core_') ? ANSWERS[action] : answerToMessage(action);

if (navigator.userAgent.includes('jsBridge_vc')) {
  page.QELJSBridge = {
    postMessage(text) {
      const { action, param, callbackKey } = JSON.parse(text);
      page.asked.push(['message', action, param]);
      if (callbackKey)
        setTimeout(() => page.__jsBridge?.callback({ callbackKey, ...answerToMessage(action) }));
    },
  };
}

new MutationObserver(changes => {
  for (const node of changes.flatMap(({ addedNodes }) => [...addedNodes])) {
    const [, action, query] =
      /^pemrahybrid:\/\/(\w+)\?(.*)/.exec((node as HTMLIFrameElement).src ?? '') ?? [];
    if (!action) continue;
    const { data, __callback__ } = Object.fromEntries(new URLSearchParams(query));
    page.asked.push(['address', action, JSON.parse(data!)]);
    if (__callback__)
      setTimeout(() => (page[__callback__] as (reply: unknown) => void)(answerToAddress(action)));
  }
}).observe(document.documentElement, { childList: true });

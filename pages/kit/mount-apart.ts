import { createApp, type VNode } from 'vue';

interface Settings {
  place?: Element;
  whenGone?(): void;
}

/** Puts a notice or a dialog into the page by itself, until it closes. Answers how to take it away. */
export function mountApart(
  view: (close: () => void) => VNode,
  { place = document.body, whenGone }: Settings = {},
): () => void {
  const own = place.appendChild(document.createElement('div'));
  let isThere = true;
  const close = () => {
    if (!isThere) return;
    isThere = false;
    app.unmount();
    own.remove();
    whenGone?.();
  };
  const app = createApp({ render: () => view(close) });
  app.mount(own);
  return close;
}

import { createApp, type VNode } from 'vue';

interface Settings {
  place?: Element;
  whenGone?(): void;
}

/** Mounts a notice or dialog as an app of its own, until it closes. Returns a function that removes it. */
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

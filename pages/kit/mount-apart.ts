import { createApp, type VNode } from 'vue';

interface Settings {
  place?: Element;
  onClosed?(): void;
}

/** Mounts a notice or dialog as an app of its own, until it closes. Returns a function that removes it. */
export function mountApart(
  view: (close: () => void) => VNode,
  { place = document.body, onClosed }: Settings = {},
): () => void {
  const element = place.appendChild(document.createElement('div'));
  let isMounted = true;
  const close = () => {
    if (!isMounted) return;
    isMounted = false;
    app.unmount();
    element.remove();
    onClosed?.();
  };
  const app = createApp({ render: () => view(close) });
  app.mount(element);
  return close;
}

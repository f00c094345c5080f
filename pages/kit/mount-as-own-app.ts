import { createApp, type VNode } from 'vue';

interface MountOptions {
  parent?: Element;
  onClosed?(): void;
}

/** Mounts a notice or dialog as an app of its own, until it closes. Returns a function that removes it. */
export function mountAsOwnApp(
  renderView: (close: () => void) => VNode,
  { parent = document.body, onClosed }: MountOptions = {},
): () => void {
  const element = parent.appendChild(document.createElement('div'));
  let isMounted = true;
  const close = () => {
    if (!isMounted) return;
    isMounted = false;
    app.unmount();
    element.remove();
    onClosed?.();
  };
  const app = createApp({ render: () => renderView(close) });
  app.mount(element);
  return close;
}

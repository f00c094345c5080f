import type { Protocol } from 'devtools-protocol';

/** Marks the address of a form that a nested frame sends to the page around it. */
export const FORM_MARK = '#velmoraTop';

/**
 * A form that a nested frame sends to the page around it. The engine can only load an address in that page, so the shell
 * adds the form to the page's request.
 */
export interface SentForm {
  headers: Record<string, string>;
  /** In base64. */
  postData: string;
}

/**
 * The form that a paused request of a nested frame sends to the page around it; undefined for other requests. The engine
 * leaves out what is longer than some 40,000 bytes. Such a form is sent as it is, and the frame itself shows the answer.
 */
export function readForm({ request }: Protocol.Fetch.RequestPausedEvent): SentForm | undefined {
  const { method, urlFragment, headers, postDataEntries = [] } = request;
  if (method !== 'POST' || urlFragment !== FORM_MARK) return undefined;
  const pieces = postDataEntries.map(({ bytes }) => bytes ?? '');
  if (pieces.includes('')) return undefined;
  const body = Buffer.concat(pieces.map(piece => Buffer.from(piece, 'base64')));
  return { headers, postData: body.toString('base64') };
}

/** The request of the page as the frame would have made it. */
export const addForm = (event: Protocol.Fetch.RequestPausedEvent, form: SentForm) => ({
  ...event,
  form,
  request: { ...event.request, method: 'POST', headers: { ...event.request.headers, ...form.headers } },
});

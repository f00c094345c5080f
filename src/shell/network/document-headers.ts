/** What the headers of a document's answer say. */

export type HeaderList = { name: string; value: string }[];

/**
 * The longest document that passes through the shell, while all pages wait. A few packed kilobytes could become any number
 * of megabytes, and the browser ends when a message of 100 MB comes back to it.
 */
export const MAX_DOCUMENT_BYTES = 32 * 1024 * 1024;

/** Types of files that are saved instead of shown. */
const SAVED_TYPE = /^\s*(application\/(?![^;]*\b(json|xml|\w*script|ogg|mpegurl)\b)|text\/(csv|calendar))/i;

/** Browsers ignore tabs and line breaks in an address, and whatever can't be printed before it. */
const cleanAddress = (address: string): string => address.replace(/^[^!-~]+|[\t\r\n]/g, '');

/** Whether the browser goes on to another address, saves the document as a file, or shows it. */
export function readDocumentHeaders(status: number, headers: HeaderList) {
  const readHeader = (name: string) => headers.find(entry => entry.name.toLowerCase() === name)?.value ?? '';
  // A header that only begins with this word doesn't keep the engine from showing the page.
  const isAttachment = /^\s*attachment\s*(;|$)/i.test(readHeader('content-disposition'));
  return {
    /** Where a redirect leads. Empty for all other answers. */
    redirectTarget: status >= 300 && status < 400 ? cleanAddress(readHeader('location')) : '',
    isAttachment,
    isPdf: /^\s*application\/pdf\b/i.test(readHeader('content-type')),
    // A file that is saved is in no frame. The engine saves it itself, however long it is.
    isSaved:
      isAttachment ||
      SAVED_TYPE.test(readHeader('content-type')) ||
      Number(readHeader('content-length')) > MAX_DOCUMENT_BYTES,
  };
}

/**
 * Has the browser save the file under the name that the server gives it. Its PDF viewer doesn't work in frames such as
 * those of our pages, so an error page would replace the page that has opened the file.
 */
export function asAttachment(headers: HeaderList): HeaderList {
  const isDisposition = ({ name }: HeaderList[number]) => name.toLowerCase() === 'content-disposition';
  const value = (headers.find(isDisposition)?.value ?? '').replace(/^[^;]*/, 'attachment');
  return [...headers.filter(header => !isDisposition(header)), { name: 'content-disposition', value }];
}

import { scriptOf } from '../tools/script-of';

/**
 * Puts large request bodies into files before they are sent. The engine reports each request to the shell with its
 * whole body, and all pages wait while it writes a body of some megabytes; only files are left out. So a large body
 * lies in the page's own temporary storage while it is sent. In a `fetch` the engine recognises files only within a
 * form. Other large bodies are sent by `XMLHttpRequest`, unless the page uses an option that only `fetch` has.
 */
export const createPageUploadsScript = (): string => scriptOf(sendFromDisk);

/** The engine's older API for a page's storage. Only files from this one are left out of the reports. */
type OpenStorage = (
  kind: 0,
  size: number,
  done: (storage: { root: Folder }) => void,
  failed: ErrorCallback,
) => void;
interface Folder {
  getFile(name: string, options: { create: true }, done: (entry: Entry) => void, failed: ErrorCallback): void;
  createReader(): { readEntries(done: (entries: Entry[]) => void, failed: ErrorCallback): void };
}
interface Entry {
  name: string;
  createWriter(done: (writer: Writer) => void, failed: ErrorCallback): void;
  file(done: (file: File) => void, failed: ErrorCallback): void;
  remove(done: () => void, failed: ErrorCallback): void;
}
interface Writer {
  onwriteend: () => void;
  error: unknown;
  write(data: Blob): void;
}
type ErrorCallback = (error: unknown) => void;

/** Runs in pages and workers: uses nothing from this module but types. */
function sendFromDisk(): void {
  const scope = globalThis;
  const openStorage = (scope as { webkitRequestFileSystem?: OpenStorage }).webkitRequestFileSystem;
  if (!openStorage || !scope.XMLHttpRequest) return;
  type Body = XMLHttpRequestBodyInit | Document | null | undefined;
  type RawBody = string | ArrayBuffer | ArrayBufferView;
  /** Bytes. Reporting a smaller body takes less time than writing it to the disk. */
  const LARGE_SIZE = 1024 * 1024;
  /** Bytes. Smaller pieces slow the upload down; larger ones make other pages wait longer. */
  const PIECE_SIZE = 512 * 1024;
  /** An older file was left behind by a page that has gone. */
  const MAX_AGE_MS = 24 * 3600 * 1000;
  const ignore = () => {};

  const removeOldUploads = (folder: Folder) =>
    folder.createReader().readEntries(entries => {
      for (const entry of entries) {
        const createdAt = /^upload-(\d+)-/.exec(entry.name)?.[1];
        if (createdAt && Number(createdAt) < Date.now() - MAX_AGE_MS) entry.remove(ignore, ignore);
      }
    }, ignore);

  /** Writes the large parts of a request body to the disk, and removes them after the request. */
  class Upload {
    private readonly entries: Entry[] = [];

    /** Settles with what is to be sent; that is the body itself where the page has no storage, or no room in it. */
    prepare(body: Body): Promise<Body> {
      const whenPrepared =
        body instanceof FormData
          ? this.moveFormToDisk(body)
          : this.writeToDisk(body instanceof Blob ? body : splitIntoPieces(body as RawBody));
      return whenPrepared.catch(() => body);
    }

    remove(): void {
      for (const entry of this.entries) entry.remove(ignore, ignore);
    }

    private async moveFormToDisk(form: FormData): Promise<FormData> {
      const newForm = new FormData();
      for (const [name, value] of [...form]) {
        if (value instanceof File && shouldMoveToDisk(value))
          newForm.append(name, await this.moveToDisk(value), value.name);
        else newForm.append(name, value as string);
      }
      return newForm;
    }

    /** The engine derives a file's type from its name. A part for which that gives the wrong type is sent as it is. */
    private async moveToDisk(part: File): Promise<File> {
      const [type = '', ending = ''] = /^\w+\/([^;]*)/.exec(part.type) ?? [];
      const file = await this.writeToDisk(part, `.${ending}`);
      return file.type === type ? file : part;
    }

    private writeToDisk(blob: Blob, ending = ''): Promise<File> {
      return new Promise((resolve, reject) => {
        const writeEntry = (entry: Entry) => {
          this.entries.push(entry);
          entry.createWriter(writer => {
            writer.onwriteend = () => (writer.error ? reject(writer.error) : entry.file(resolve, reject));
            writer.write(blob);
          }, reject);
        };
        const createEntry = ({ root }: { root: Folder }) => {
          removeOldUploads(root);
          root.getFile(
            `upload-${Date.now()}-${String(Math.random()).slice(2)}${ending}`,
            { create: true },
            writeEntry,
            reject,
          );
        };
        openStorage!.call(scope, 0, blob.size, createEntry, reject);
      });
    }
  }

  /** Splits a body, because the engine copies it piece by piece and handles other messages in between. */
  const splitIntoPieces = (body: RawBody): Blob => {
    const bytes = bytesOf(body);
    const pieces: Blob[] = [];
    for (let start = 0; start < bytes.length; start += PIECE_SIZE) {
      pieces.push(new Blob([bytes.subarray(start, start + PIECE_SIZE)]));
    }
    return new Blob(pieces);
  };
  const bytesOf = (body: RawBody): Uint8Array<ArrayBuffer> => {
    if (typeof body === 'string') return new TextEncoder().encode(body);
    if (body instanceof ArrayBuffer) return new Uint8Array(body);
    return new Uint8Array(body.buffer as ArrayBuffer, body.byteOffset, body.byteLength);
  };

  const shouldMoveToDisk = (body: Body): boolean => {
    if (body instanceof FormData)
      return [...body.values()].some(value => value instanceof File && shouldMoveToDisk(value));
    if (body instanceof Blob) return body.size >= LARGE_SIZE && isMadeByPage(body);
    if (typeof body === 'string') return body.length >= LARGE_SIZE;
    return (body instanceof ArrayBuffer || ArrayBuffer.isView(body)) && body.byteLength >= LARGE_SIZE;
  };

  /** The files that the page has made itself. One that the student has chosen lies on the disk already. */
  const filesMadeByPage = new WeakSet<FormDataEntryValue & object>();
  const isMadeByPage = (blob: Blob) => !(blob instanceof File) || filesMadeByPage.has(blob);
  scope.File = new Proxy(File, {
    construct(target, values, newTarget) {
      const file = Reflect.construct(target, values, newTarget);
      filesMadeByPage.add(file);
      return file;
    },
  });
  File.prototype.constructor = scope.File;
  for (const method of ['append', 'set'] as const) {
    const originalMethod = FormData.prototype[method];
    FormData.prototype[method] = function (this: FormData, ...values: unknown[]) {
      Reflect.apply(originalMethod, this, values);
      const [name, value] = values as [string, unknown];
      // The form may hold another `File` object than the one that was added.
      if (value instanceof Blob && isMadeByPage(value)) filesMadeByPage.add(this.getAll(name).at(-1) as File);
    };
  }

  scope.fetch = new Proxy(scope.fetch, {
    apply(fetch, self, [input, init]) {
      // Monitoring libraries may use the `fetch` of a frame that they have removed. Little else works there.
      if (scope.closed) return Reflect.apply(fetch, self, [input, init]);
      const body = init?.body;
      const isLargeForm = body instanceof FormData && shouldMoveToDisk(body);
      if (!isLargeForm) {
        // In a `fetch` without a form, even a file that the student has chosen is reported with its content.
        const isLargeBlob = body instanceof Blob && body.size >= LARGE_SIZE;
        const request = isLargeBlob || shouldMoveToDisk(body) ? createXhrRequest(input, init) : null;
        return request ? sendByXhr(request, body) : Reflect.apply(fetch, self, [input, init]);
      }
      const upload = new Upload();
      return upload
        .prepare(body)
        .then(preparedBody => Reflect.apply(fetch, self, [input, { ...init, body: preparedBody }]))
        .finally(() => upload.remove());
    },
  });

  /**
   * The request, if `XMLHttpRequest` can send it unchanged. Null for all others, and for an invalid one, which
   * `fetch` then refuses.
   */
  function createXhrRequest(input: unknown, { body: _, ...init }: RequestInit): Request | null {
    if (input instanceof Request) return null;
    try {
      const request = new Request(input as string, init);
      const { method, mode, credentials, redirect, referrer, referrerPolicy, integrity, keepalive } = request;
      const hasBody = method !== 'GET' && method !== 'HEAD';
      const isUsual = mode === 'cors' && credentials !== 'omit' && redirect === 'follow';
      const hasUsualReferrer = referrer === 'about:client' && !referrerPolicy;
      return hasBody && isUsual && hasUsualReferrer && !integrity && !keepalive ? request : null;
    } catch {
      return null;
    }
  }

  function sendByXhr(
    { url, method, headers, credentials, signal }: Request,
    body: XMLHttpRequestBodyInit,
  ): Promise<Response> {
    return new Promise((resolve, reject) => {
      const request = new XMLHttpRequest();
      request.onload = () => resolve(responseOf(request));
      request.onerror = () => reject(new TypeError('Failed to fetch'));
      request.onabort = () => reject(signal.reason);
      request.open(method, url);
      request.responseType = 'blob';
      request.withCredentials = credentials === 'include';
      headers.forEach((value, name) => {
        request.setRequestHeader(name, value);
      });
      if (signal.aborted) return reject(signal.reason);
      const abort = () => request.abort();
      signal.addEventListener('abort', abort);
      // A page may use one signal for all that it sends.
      request.onloadend = () => signal.removeEventListener('abort', abort);
      request.send(body);
    });
  }

  function responseOf(request: XMLHttpRequest): Response {
    const { status, statusText, responseURL } = request;
    const lines = request.getAllResponseHeaders().trim().split(/\r\n/).filter(Boolean);
    const headers = lines.map((line): [string, string] => {
      const [name = ''] = line.split(':', 1);
      return [name, line.slice(name.length + 1).trim()];
    });
    const isEmpty = status === 204 || status === 205 || status === 304;
    const response = new Response(isEmpty ? null : request.response, { status, statusText, headers });
    return Object.defineProperty(response, 'url', { value: responseURL });
  }

  const xhrPrototype = XMLHttpRequest.prototype;
  const { open, setRequestHeader, send, abort } = xhrPrototype;
  const synchronousRequests = new WeakSet<XMLHttpRequest>();
  /** Requests for which the page has set the "Content-Type". */
  const requestsWithContentType = new WeakSet<XMLHttpRequest>();
  /** Requests that the page has sent, but whose bodies are still being written to the disk. */
  const pendingUploads = new WeakMap<XMLHttpRequest, Upload>();

  xhrPrototype.open = function (this: XMLHttpRequest, ...values: unknown[]) {
    pendingUploads.delete(this);
    requestsWithContentType.delete(this);
    if (values.length > 2 && !values[2]) synchronousRequests.add(this);
    else synchronousRequests.delete(this);
    Reflect.apply(open, this, values);
  };

  xhrPrototype.setRequestHeader = function (name, value) {
    setRequestHeader.call(this, name, value);
    if (`${name}`.toLowerCase() === 'content-type') requestsWithContentType.add(this);
  };

  xhrPrototype.send = function (body) {
    if (pendingUploads.has(this)) throw new DOMException('The request is on its way', 'InvalidStateError');
    if (this.readyState !== XMLHttpRequest.OPENED || synchronousRequests.has(this) || !shouldMoveToDisk(body))
      return send.call(this, body);
    const type = typeof body === 'string' ? 'text/plain;charset=UTF-8' : body instanceof Blob && body.type;
    if (type && !requestsWithContentType.has(this)) setRequestHeader.call(this, 'Content-Type', type);
    const upload = new Upload();
    pendingUploads.set(this, upload);
    upload.prepare(body).then(preparedBody => {
      if (pendingUploads.get(this) !== upload) return upload.remove();
      pendingUploads.delete(this);
      this.addEventListener('loadend', () => upload.remove(), { once: true });
      send.call(this, preparedBody);
    });
  };

  xhrPrototype.abort = function () {
    const isWaiting = pendingUploads.delete(this);
    abort.call(this);
    if (isWaiting) for (const type of ['abort', 'loadend']) this.dispatchEvent(new ProgressEvent(type));
  };
}

import { PassThrough } from 'node:stream';
import { expect, test, vi } from 'vitest';
import { MessagePipe, withoutUpload } from './pipe';

const pausedRequest = (postData: string) => ({
  method: 'Fetch.requestPaused',
  params: {
    requestId: '1',
    request: {
      url: 'https://school.test/?"postData":"',
      postData,
      hasPostData: true,
      postDataEntries: [{ bytes: btoa('x'.repeat(100_000)) }, { bytes: 'YQ==' }],
      referrerPolicy: 'no-referrer',
    },
    frameId: 'frame',
  },
});

test.each(['picture', 'ends with a backslash \\', '"quoted\\" and "more":"text"', '\\\\"'])(
  'only the body is removed from a message about an upload of %j',
  text => {
    const message = pausedRequest(text.repeat(1000));
    const { request } = message.params;
    const bodiless = { ...request, postData: '', postDataEntries: [{ bytes: '' }, { bytes: '' }] };
    expect(JSON.parse(withoutUpload(Buffer.from(JSON.stringify(message))))).toEqual({
      ...message,
      params: { ...message.params, request: bodiless },
    });
  },
);

test("a message that can't be read doesn't take others along", async () => {
  const messages: unknown[] = [];
  const input = new PassThrough();
  new MessagePipe(
    new PassThrough(),
    input,
    message => messages.push(message),
    () => {},
  );
  vi.spyOn(console, 'error').mockImplementation(() => {});
  input.write('{"a":1}\0{"b"\0{"c":3}\0{"d"');
  input.write(':4}\0');
  await expect.poll(() => messages).toEqual([{ a: 1 }, { c: 3 }, { d: 4 }]);
});

test('other messages are not changed', () => {
  const text = JSON.stringify({ ...pausedRequest('text'), method: 'Runtime.consoleAPICalled' });
  expect(withoutUpload(Buffer.from(text))).toBe(text);
});

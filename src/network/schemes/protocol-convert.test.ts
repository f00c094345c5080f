import { describe, expect, test } from 'vitest';
import { ProtocolConvert } from './protocol-convert';

const scheme = 'qelliveprotocol';

describe.each([
  { windows: true, folder: 'C:\\Users\\u\\Temp' },
  { windows: false, folder: '/Users/u/Temp' },
])('windows: $windows', ({ windows, folder }) => {
  const sep = windows ? '\\' : '/';

  // What a browser does to an address before it asks for it.
  const toRequestedUrl = (url: string) => {
    const { hostname, pathname } = new URL(
      url.replace(/^\w+:\/\/([a-z]):/i, 'https://$1').replace(/^\w+:/, 'https:'),
    );
    return `${scheme}://${hostname}${pathname}`;
  };

  test.each(['index.html', 'a b.js', '50% #1?.html', '课件.html', 'a%20b.js'])(
    'the path of the file %s is restored from every form of its address',
    name => {
      const convert = new ProtocolConvert(windows);
      const filePath = [folder, name].join(sep);
      for (const round of [1, 2]) {
        const url = convert._localFile2ProtocolUrl(filePath, scheme);
        expect(convert._protocolUrl2LocalFile(toRequestedUrl(url), scheme), `round ${round}`).toBe(filePath);
        const flaggedUrl = convert._convert2protocolWithDiskFlag(filePath, scheme);
        expect(convert._convert2filepath(flaggedUrl)).toBe(filePath);
        expect(convert._convert2filepath(toRequestedUrl(flaggedUrl))).toBe(filePath);
      }
      expect(convert._localFile2ProtocolUrl(convert._filePath2fileUrl(filePath), scheme)).toBe(
        convert._localFile2ProtocolUrl(filePath, scheme),
      );
      expect(convert._convert2filepath(filePath)).toBe(filePath);
    },
  );
});

test('a drive letter becomes the host of an address, and is restored in lower case if it is not known', () => {
  const convert = new ProtocolConvert(true);
  const url = convert._localFile2ProtocolUrl('C:\\Users\\u\\p\\index.html', scheme);
  expect(url).toBe('qelliveprotocol://c/Users/u/p/index.html');
  expect(convert._protocolUrl2LocalFile(url, scheme)).toBe('C:\\Users\\u\\p\\index.html');
  convert._stop();
  expect(convert._protocolUrl2LocalFile(url, scheme)).toBe('c:\\Users\\u\\p\\index.html');
  expect(convert._convert2protocolWithDiskFlag('C:\\a\\b', scheme)).toBe('qelliveprotocol://C:\\a\\b');
});

test('a folder is not confused with a known one whose name is the beginning of its own', () => {
  const convert = new ProtocolConvert(false);
  convert._localFile2ProtocolUrl('/data/a.html', scheme);
  const url = convert._localFile2ProtocolUrl('/dataSets/a.html', scheme);
  expect(convert._protocolUrl2LocalFile(url, scheme)).toBe('/dataSets/a.html');
});

test.each(['https://h/a.html', 'vedozeroz://static/a.html', '\\\\server\\share\\a.html', 'a.html'])(
  '%s comes back unchanged',
  address => {
    expect(new ProtocolConvert(true)._localFile2ProtocolUrl(address, scheme)).toBe(address);
  },
);

test.each(['qelliveprotocol:c/a', 'qelliveprotocol://c/100%'])(
  '%s is no file and comes back unchanged',
  url => {
    expect(new ProtocolConvert(true)._protocolUrl2LocalFile(url, scheme)).toBe(url);
  },
);

import { spawnSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { findSystemProgram } from './programs';
import { WindowsRegistry } from './registry';
import { parseExport, readRegistryKeySync } from './registry-export';

test('values of every type are read from an export, but none of its subkeys', () => {
  const text = String.raw`Windows Registry Editor Version 5.00

[HKEY_CURRENT_USER\Software\x]
@="URL:\"velmora\""
"Personal"="D:\\学习 资料"
"Empty"=""
"Desktop"=hex(2):25,00,48,00,\
  25,00,00,00
"Small"=dword:0000001f
"sign [1]"=hex(b):ff,ff,ff,ff,ff,ff,1f,00
"Last"="[x]"

[HKEY_CURRENT_USER\Software\x\below]
"Empty"="not this"
`;
  expect(Object.fromEntries(parseExport(text.replaceAll('\n', '\r\n')))).toEqual({
    '': 'URL:"velmora"',
    personal: 'D:\\学习 资料',
    empty: '',
    desktop: '%H%',
    small: '31',
    'sign [1]': '9007199254740991',
    last: '[x]',
  });
  expect(parseExport('').size).toBe(0);
});

test.runIf(process.platform === 'win32')(
  'registry values are read as they were written, whatever the code page',
  async () => {
    const key = 'HKCU\\Software\\velmora-test';
    const registry = new WindowsRegistry();
    // In the Chinese code page the first two are valid UTF-8 that says something else.
    const texts = ['D:\\学习', 'D:\\系统', 'C:\\Users\\李雷\\"桌面" %x%', ''];
    const values = texts.map((value, index) => [`n${index}`, { value, type: 'REG_SZ' }] as const);
    await registry.write(key, Object.fromEntries(values));
    expect(await Promise.all(texts.map((_, index) => registry.read(key, `N${index}`)))).toEqual(texts);
    expect(readRegistryKeySync(key).get('n0')).toBe(texts[0]);
    expect(await registry.read(`${key}\\none`, 'n0')).toBe('');
    spawnSync(findSystemProgram('reg'), ['delete', key, '/f']);
  },
);

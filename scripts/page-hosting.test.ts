import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { addHostingFiles, PAGE_SDK_PATH } from './page-hosting';

test('a hosted page has a twin, lists of its files, and a tool that refreshes their digests', async () => {
  const parent = mkdtempSync(join(tmpdir(), 'hosting-'));
  onTestFinished(() => rmSync(parent, { recursive: true }));
  const folder = join(parent, 'a-page');
  const read = (name: string) => readFileSync(join(folder, name), 'utf8');
  mkdirSync(join(folder, 'assets'), { recursive: true });
  // As in the built client.
  writeFileSync(join(parent, 'package.json'), '{"type":"module"}');
  writeFileSync(join(folder, 'index.html'), `<script src="./${PAGE_SDK_PATH}"></script>`);
  writeFileSync(join(folder, 'assets/main.js'), 'old');
  await addHostingFiles(folder);

  const twinName = readdirSync(folder).find(name => /^index-[\da-f]{8}-hycache\.html$/.test(name))!;
  expect(read(twinName)).toMatch(/^<script src="https:.+"><\/script>$/);
  expect(JSON.parse(read('mapper.json')).resourceList).toEqual([
    { url: './assets/main.js', path: 'assets/main.js', mime: 'application/javascript' },
    { url: `./${twinName}`, path: twinName, mime: 'text/html' },
  ]);

  const description = JSON.parse(read('a-page.json'));
  const url = 'https://platform/static/hy/a-page/assets/main.js';
  const otherResources = [
    { url },
    { url: `${url}.gone`, hash: '1' },
    { url: 'https://platform/other/main.js', hash: '2' },
  ];
  const deploy = (moduleName: string) => {
    description.pages[0].resourceList = [{ url, hash: '0' }, ...otherResources];
    writeFileSync(join(folder, 'a-page.json'), JSON.stringify({ ...description, module: moduleName }));
    writeFileSync(join(folder, 'assets/main.js'), 'new');
    execFileSync(process.execPath, [join(folder, 'recalc-md5')], { stdio: 'pipe' });
  };
  deploy('a-page');
  const hash = createHash('md5').update('new').digest('hex').slice(0, 8);
  expect(JSON.parse(read('a-page.json')).pages[0].resourceList).toEqual([{ url, hash }, ...otherResources]);
  expect(() => deploy('another-page')).toThrow('another-page');
});

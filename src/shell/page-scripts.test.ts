import ts from 'typescript';
import { expect, test } from 'vitest';
import { FRAME_SCRIPT } from './in-page/frame-script';
import { OWN_HISTORY } from './in-page/own-history';
import { makePortConfig, pageScript } from './in-page/port-script';
import { pageGuard } from './network/page-guard';
import { pageShim } from './network/page-shim';
import { pageUploads } from './network/page-uploads';
import { hostPage } from './windows/host-page';

const scripts: Record<string, string> = {
  'frame-script.js': FRAME_SCRIPT,
  'own-history.js': OWN_HISTORY,
  'port-script.js': pageScript(makePortConfig({} as never), ''),
  'page-guard.js': pageGuard([], []),
  'page-shim.js': pageShim([]),
  'page-uploads.js': pageUploads(),
  'host-page.js': [...hostPage().matchAll(/<script[^>]*>([\s\S]*?)<\/script>/g)]
    .map(([, text]) => text)
    .join(';\n'),
};

test('functions that run in pages use no name from around them, where it would not exist', () => {
  const options = { allowJs: true, checkJs: true, target: ts.ScriptTarget.ESNext, types: [] };
  const host = ts.createCompilerHost(options);
  const { getSourceFile } = host;
  host.getSourceFile = (name, ...rest) => {
    const script = scripts[name];
    return script
      ? ts.createSourceFile(name, `${script}\nexport {};`, options.target)
      : getSourceFile(name, ...rest);
  };
  const program = ts.createProgram(Object.keys(scripts), options, host);
  const errors = program.getSemanticDiagnostics().flatMap(({ file, messageText }) => {
    const text = ts.flattenDiagnosticMessageText(messageText, ' ');
    return text.startsWith('Cannot find name') ? `${file?.fileName}: ${text}` : [];
  });
  expect(errors).toEqual([]);
});

import ts from 'typescript';
import { expect, test } from 'vitest';
import { FRAME_SCRIPT } from './in-page/frame-script';
import { OWN_HISTORY_SCRIPT } from './in-page/own-history';
import { makePageScript, makePortConfig } from './in-page/port-script';
import { createPageGuardScript } from './network/page-guard';
import { createPageShimScript } from './network/page-shim';
import { createPageUploadsScript } from './network/page-uploads';
import { createHostPageHtml } from './windows/host-page';

const scripts: Record<string, string> = {
  'frame-script.js': FRAME_SCRIPT,
  'own-history.js': OWN_HISTORY_SCRIPT,
  'port-script.js': makePageScript(makePortConfig({} as never), ''),
  'page-guard.js': createPageGuardScript([], []),
  'page-shim.js': createPageShimScript([]),
  'page-uploads.js': createPageUploadsScript(),
  'host-page.js': [...createHostPageHtml().matchAll(/<script[^>]*>([\s\S]*?)<\/script>/g)]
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
    return /^(Cannot find name|No value exists in scope)/.test(text) ? `${file?.fileName}: ${text}` : [];
  });
  expect(errors).toEqual([]);
});

import './scripts/trust-stand-in.mjs';
import vue from '@vitejs/plugin-vue';
import { transform } from 'esbuild';
import { defineConfig, type Plugin } from 'vitest/config';
import { PATIENCE } from './driver/patience.ts';

/** Vite leaves decorators as they are, and Node can't run them yet; esbuild, which builds the client, can. */
const decorators: Plugin = {
  name: 'decorators',
  enforce: 'pre',
  transform: {
    filter: { id: /\.ts$/, code: /^\s*@\w+\(/m },
    handler: (code, id) =>
      transform(code, { loader: 'ts', target: 'es2022', sourcemap: true, sourcefile: id }),
  },
};

export default defineConfig({
  plugins: [decorators, vue()],
  test: {
    // The client logs a lot; only what belongs to a failure is worth reading.
    silent: 'passed-only',
    // In CI a failed test runs once more, since the machine may be busy. The report names these tests.
    retry: process.env.CI ? 1 : 0,
    projects: [
      {
        extends: true,
        test: {
          name: 'unit',
          sequence: { groupOrder: 0 },
          // Long limits, because the machine may be busy with other work.
          testTimeout: 20_000 * PATIENCE,
          hookTimeout: 10_000 * PATIENCE,
          expect: { poll: { timeout: 5000 * PATIENCE } },
          setupFiles: ['test/support/patience.ts', 'test/support/no-browser.ts'],
          globalSetup: 'test/support/own-settings.ts',
          include: ['{src,app,pages,sdk,service,scripts}/**/*.test.ts'],
        },
      },
      {
        extends: true,
        // Each test starts browsers of its own, so only a few run at a time, and with long limits.
        test: {
          name: 'client',
          sequence: { groupOrder: 1 },
          include: ['test/**/*.test.ts'],
          // `own-settings.ts` sets it for the unit tests, but the clients of these tests have configurations of their own.
          env: { VELMORA_RUNTIME_CONFIG: '' },
          testTimeout: 120_000 * PATIENCE,
          hookTimeout: 120_000 * PATIENCE,
          expect: { poll: { timeout: 15_000 * PATIENCE } },
          setupFiles: ['test/support/patience.ts'],
          maxWorkers: 3,
        },
      },
    ],
  },
});

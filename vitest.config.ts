import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vitest/config';

export default defineConfig({
  plugins: [vue()],
  test: {
    projects: [
      {
        extends: true,
        test: { name: 'unit', include: ['{src,app,pages,service,scripts}/**/*.test.ts'] },
      },
      {
        extends: true,
        // Each starts browsers of its own: a few at a time, with room for a busy machine.
        test: {
          name: 'client',
          include: ['test/**/*.test.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          maxWorkers: 3,
        },
      },
    ],
  },
});

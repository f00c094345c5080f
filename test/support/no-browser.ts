import { vi } from 'vitest';

/** Unit tests have no browser. Code that imports the client's shell gets the fake one. */
vi.mock('../../src/shell', async () => (await import('./fake-shell')).fakeShell);

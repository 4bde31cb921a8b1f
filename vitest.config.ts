import { defineConfig } from 'vitest/config';

// Two kinds of unit tests: code of the main process runs in Node.js, code of the pages in a simulated document.
export default defineConfig({
  esbuild: { jsx: 'automatic', jsxImportSource: 'preact' },
  test: {
    // These limits are only for tests that hang. They are long, because a busy machine may be slow.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 30_000 } },
    setupFiles: ['tests/patience.ts'],
    maxWorkers: '75%',
    projects: [
      {
        extends: true,
        test: {
          name: 'main',
          environment: 'node',
          include: ['app/**/*.test.ts', 'cloud/**/*.test.ts', 'scripts/**/*.test.ts'],
          exclude: ['app/ui/**'],
        },
      },
      {
        extends: true,
        test: {
          name: 'pages',
          environment: 'jsdom',
          environmentOptions: { jsdom: { url: 'https://cloud.test/' } },
          include: ['app/ui/**/*.test.{ts,tsx}'],
          setupFiles: ['tests/page-setup.ts'],
        },
      },
    ],
  },
});

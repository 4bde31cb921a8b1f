import { defineConfig } from 'vitest/config';

// Two kinds of unit tests: code of the main process runs in Node.js, code of the pages in a simulated document.
export default defineConfig({
  esbuild: { jsx: 'automatic', jsxImportSource: 'preact' },
  test: {
    // Limits end what hangs; a busy machine may take its time.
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

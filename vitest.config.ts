import { defineConfig } from 'vitest/config'

// The patience is for machines that are busy with something else; nothing waits longer than it must.
export default defineConfig({
  test: {
    globals: false,
    globalSetup: './tests/support/global-setup.ts',
    setupFiles: './tests/support/patience.ts',
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 20_000 } },
    silent: 'passed-only', // what a passed test logs helps nobody
    projects: [
      { extends: true, test: { name: 'unit', include: ['src/**/*.test.{ts,tsx}'] } },
      {
        extends: true,
        test: { name: 'window', include: ['tests/**/*.test.ts'], fileParallelism: false },
      },
    ],
  },
})

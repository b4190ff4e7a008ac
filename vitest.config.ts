import { defineConfig } from 'vitest/config'

// The patience is for machines that are busy with something else; nothing waits longer than it must.
const common = {
  setupFiles: [
    './tests/support/at-end.ts',
    './tests/support/patience.ts',
    './tests/support/file-process.ts',
  ],
  testTimeout: 120_000,
  hookTimeout: 120_000,
  expect: { poll: { timeout: 20_000 } },
}

export default defineConfig({
  test: {
    globalSetup: './tests/support/global-setup.ts', // here, so that the projects share the servers
    silent: 'passed-only', // what a passed test logs helps nobody
    projects: [
      { test: { ...common, name: 'unit', include: ['src/**/*.test.{ts,tsx}'] } },
      {
        test: {
          ...common,
          name: 'window',
          include: ['tests/**/*.test.ts'],
          // Each starts a whole application, on a display of its own.
          maxWorkers: '40%', // of the processors
          sequence: { groupOrder: 1 },
        },
      },
      {
        test: {
          ...common,
          name: 'speed',
          include: ['tests/speed/*.speed.ts'],
          testTimeout: 900_000,
          hookTimeout: 900_000,
          maxWorkers: 1, // each needs the machine to itself
          sequence: { groupOrder: 2 },
        },
      },
    ],
  },
})

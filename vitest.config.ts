import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    globals: false,
    globalSetup: './tests/support/global-setup.ts',
    testTimeout: 30_000,
    hookTimeout: 60_000,
    projects: [
      { extends: true, test: { name: 'unit', include: ['src/**/*.test.{ts,tsx}'] } },
      {
        extends: true,
        test: { name: 'window', include: ['tests/**/*.test.ts'], fileParallelism: false },
      },
    ],
  },
})

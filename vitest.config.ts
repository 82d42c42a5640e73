import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['{daemon,shared,renderer,desktop,packages,tests}/**/*.test.{ts,tsx}'],
    globalSetup: './tests/support/interface-server.ts',
    reporters: ['default', './tests/support/total-reporter.ts'],
    silent: 'passed-only', // console output is shown only for a test that fails
    testTimeout: 60_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 10_000 } }, // a busy machine takes its time
    maxWorkers: 6,
  },
})

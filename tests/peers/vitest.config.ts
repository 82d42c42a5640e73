import { join } from 'node:path'
import { defineConfig } from 'vitest/config'

export default defineConfig({
  root: join(import.meta.dirname, '../..'),
  test: {
    include: ['tests/peers/*.test.ts'],
    globalSetup: './tests/support/interface-server.ts',
    reporters: ['default', './tests/support/total-reporter.ts'],
    silent: 'passed-only',
    maxWorkers: 3, // a tool takes up to 400 MB
    testTimeout: 120_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 20_000 } },
  },
})

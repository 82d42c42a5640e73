import { join } from 'node:path'
import { defineConfig } from 'vitest/config'
import { slowestFirst } from '../support/vitest/slowest-first.ts'

export default defineConfig({
  root: join(import.meta.dirname, '../..'),
  test: {
    include: ['tests/peers/*.test.ts'],
    globalSetup: './tests/support/vitest/interface-server.ts',
    reporters: ['default', './tests/support/vitest/total-reporter.ts'],
    silent: 'passed-only',
    maxWorkers: 5, // a tool takes up to 400 MB
    sequence: { sequencer: slowestFirst(/opencode/, /acp/, /codex/, /claude/) },
    testTimeout: 300_000, // on a busy machine a tool takes half a minute to start
    hookTimeout: 60_000,
    expect: { poll: { timeout: 20_000 } },
  },
})

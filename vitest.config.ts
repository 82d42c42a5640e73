import { configDefaults, defineConfig } from 'vitest/config'
import { slowestFirst } from './tests/support/vitest/slowest-first.ts'

const common = {
  testTimeout: 120_000, // a browser scene takes five times as long beside six others
  hookTimeout: 60_000,
  expect: { poll: { timeout: 30_000 } }, // a busy machine takes its time
}

/** These encode video in real time, or play with several people at once, so each runs alone after all others. */
const RUN_ALONE = ['tests/game/agent-plays.test.ts', 'tests/interface/long-day/long-day.test.ts']

const SLOW_FILES = [/\/tour\//, /\/tests\/(faults\/|desktop\.test|browser-panel\.test)/, /\/tests\//]

export default defineConfig({
  test: {
    globalSetup: './tests/support/vitest/interface-server.ts',
    reporters: ['default', './tests/support/vitest/total-reporter.ts'],
    silent: 'passed-only', // console output is shown only for a test that fails
    maxWorkers: 7,
    sequence: { sequencer: slowestFirst(...SLOW_FILES) },
    projects: [
      {
        extends: false,
        test: {
          ...common,
          name: 'main',
          include: ['{daemon,shared,renderer,desktop,packages,tests}/**/*.test.{ts,tsx}'],
          exclude: [...configDefaults.exclude, ...RUN_ALONE, 'tests/peers/**'],
        },
      },
      ...RUN_ALONE.map((file, index) => ({
        extends: false as const,
        test: { ...common, name: `alone ${index + 1}`, include: [file], sequence: { groupOrder: index + 1 } },
      })),
    ],
  },
})

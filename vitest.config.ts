import { configDefaults, defineConfig } from 'vitest/config'
import { slowestFirst } from './tests/support/vitest/slowest-first.ts'

const common = {
  testTimeout: 120_000, // a browser scene takes five times as long beside five others
  hookTimeout: 60_000,
  expect: { poll: { timeout: 10_000 } }, // a busy machine takes its time
}

/** These encode video in real time and take several times as long without a spare core, so they run last and alone. */
const RECORDING_TESTS = ['tests/game/agent-plays.test.ts']

const SLOW_FILES = [
  /\/(tour|long-day)[./]/,
  /\/tests\/(faults\/|desktop\.test|browser-panel\.test)/,
  /\/tests\//,
]

export default defineConfig({
  test: {
    globalSetup: './tests/support/vitest/interface-server.ts',
    reporters: ['default', './tests/support/vitest/total-reporter.ts'],
    silent: 'passed-only', // console output is shown only for a test that fails
    maxWorkers: 6,
    sequence: { sequencer: slowestFirst(...SLOW_FILES) },
    projects: [
      {
        extends: false,
        test: {
          ...common,
          name: 'main',
          include: ['{daemon,shared,renderer,desktop,packages,tests}/**/*.test.{ts,tsx}'],
          exclude: [...configDefaults.exclude, ...RECORDING_TESTS, 'tests/peers/**'],
        },
      },
      {
        extends: false,
        test: { ...common, name: 'recording', include: RECORDING_TESTS, sequence: { groupOrder: 1 } },
      },
    ],
  },
})

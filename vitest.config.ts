import { configDefaults, defineConfig } from 'vitest/config'

const common = {
  testTimeout: 60_000,
  hookTimeout: 60_000,
  expect: { poll: { timeout: 10_000 } }, // a busy machine takes its time
}

/** These encode video in real time and lose their frames without a spare core, so they run last and alone. */
const RECORDING_TESTS = ['tests/agent-plays.test.ts']

export default defineConfig({
  test: {
    globalSetup: './tests/support/interface-server.ts',
    reporters: ['default', './tests/support/total-reporter.ts'],
    silent: 'passed-only', // console output is shown only for a test that fails
    maxWorkers: 6,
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

import type { Reporter, TestModule } from 'vitest/node'

/** Ends a run with one plain line that other programs can read. */
export default class TotalReporter implements Reporter {
  onTestRunEnd(modules: readonly TestModule[], errors: readonly unknown[]) {
    let passed = 0
    let failed = errors.length
    for (const module of modules) {
      const tests = [...module.children.allTests()]
      passed += tests.filter((test) => test.result().state === 'passed').length
      failed += tests.filter((test) => test.result().state === 'failed').length
      // A file that breaks before its tests begin has none to count.
      if (module.state() === 'failed' && !tests.some((test) => test.result().state === 'failed')) failed += 1
    }
    process.once('exit', () => console.log(`${passed} passed, ${failed} failed`))
  }
}

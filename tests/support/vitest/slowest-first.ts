import { BaseSequencer, type TestSpecification } from 'vitest/node'

/**
 * Runs the files that match the first pattern first, and so on. A fresh checkout knows no durations, and a slow file that
 * starts last keeps the run waiting for it alone.
 */
export function slowestFirst(...patterns: RegExp[]) {
  const rank = ({ moduleId }: TestSpecification) =>
    [...patterns, /./].findIndex((each) => each.test(moduleId))
  return class extends BaseSequencer {
    override async sort(files: TestSpecification[]) {
      return (await super.sort(files)).toSorted((a, b) => rank(a) - rank(b))
    }
  }
}

// Part of `npm run check`: the changelog keeps its rules, and tells of the current version.
import { readFile } from 'node:fs/promises'
import { errorMessage } from '#shared/core/error-message.ts'
import { parseChangelog } from '#shared/desktop/changelog.ts'

const read = (name: string) => readFile(new URL(`../${name}`, import.meta.url), 'utf8')
const { version, repository } = JSON.parse(await read('package.json')) as {
  version: string
  repository?: string
}
try {
  const releases = parseChangelog(await read('CHANGELOG.md'), repository)
  if (!releases.some((release) => release.version === version))
    throw new Error(`CHANGELOG.md has no section for ${version}.`)
} catch (error) {
  console.error(errorMessage(error))
  process.exit(1)
}

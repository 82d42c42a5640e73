// Builds the files that a game carries, and prints them as one JSON object: `node build.ts > resources.json`.
import { glob, readFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { rolldown } from 'rolldown'
import { transformSync } from 'rolldown/utils'

type Files = Record<string, string>

const GAMES = { gomoku: [], stones: [], arena: ['walking'], roam: ['walking'] }
const HEADER = '// Part of the Brivalto SDK. The setup tools overwrite this file, so do not edit it.\n'
const here = import.meta.dirname

const sdk = await compile(await Array.fromAsync(glob(join(here, 'src/*.ts'))))
sdk['colyseus.js'] = await bundle(join(here, 'src/colyseus.ts'))
const games: Record<string, Files> = {}
for (const [id, helpers] of Object.entries(GAMES))
  games[id] = await compile([id, ...helpers].map((name) => join(here, `games/${name}.ts`)))
process.stdout.write(JSON.stringify({ sdk, games }))

/** Each module as readable JavaScript with its declarations, all for one flat folder. */
async function compile(paths: string[]) {
  const files: Files = {}
  for (const path of paths.toSorted()) {
    const source = (await readFile(path, 'utf8')).replaceAll(/'\.(?:\.\/src)?\/([a-z-]+)\.ts'/g, "'./$1.js'")
    const { code, declaration, errors } = transformSync(path, source, {
      tsconfig: false,
      typescript: { declaration: {}, onlyRemoveTypeImports: true },
    })
    if (errors.length > 0) throw new AggregateError(errors, `${path} could not be compiled.`)
    files[`${basename(path, '.ts')}.js`] = HEADER + code
    files[`${basename(path, '.ts')}.d.ts`] = HEADER + declaration!
  }
  return files
}

/** A module with its packages inside, under their licences, so that a game installs nothing. */
async function bundle(input: string) {
  await using build = await rolldown({ input, platform: 'browser', logLevel: 'silent' })
  const [chunk] = (await build.generate({ format: 'esm', minify: true, comments: false })).output
  const packages = chunk.moduleIds.flatMap((id) => /^.*node_modules.(?:@[^\\/]+.)?[^\\/]+/.exec(id) ?? [])
  const licences = await Promise.all([...new Set(packages)].toSorted().map(licenceOf))
  return `${HEADER}/*!\n${licences.join('\n\n').replaceAll('*/', '* /')}\n*/\n${chunk.code}`
}

async function licenceOf(folder: string) {
  const [file] = await Array.fromAsync(glob('LICEN[CS]E*', { cwd: folder }))
  if (!file) throw new Error(`${folder} has no licence file.`)
  const scope = basename(dirname(folder))
  const name = scope.startsWith('@') ? `${scope}/${basename(folder)}` : basename(folder)
  return `${name}\n\n${(await readFile(join(folder, file), 'utf8')).trim()}`
}

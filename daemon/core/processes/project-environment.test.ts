import { execFileSync } from 'node:child_process'
import { writeFile } from 'node:fs/promises'
import { delimiter, join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { projectProcessEnvironment } from './project-environment.ts'

test("under npm a project's process still gets the person's own environment", async () => {
  const cwd = await temporaryFolder()
  await writeFile(join(cwd, 'package.json'), '{"scripts":{"start":"node print.cjs"}}')
  await writeFile(join(cwd, 'print.cjs'), 'console.log(JSON.stringify(process.env))')
  await writeFile(join(cwd, '.npmrc'), 'registry=http://127.0.0.1:1/')
  const folders = process.env.PATH!.split(delimiter).filter((folder) => !folder.includes('node_modules'))
  const own = { PATH: ['/own/node_modules/.bin', ...folders].join(delimiter), HOME: cwd, LANG: 'C' }

  const output = execFileSync('npm', ['start', '--silent'], { cwd, env: own, encoding: 'utf8' })
  const started: NodeJS.ProcessEnv = JSON.parse(output)
  for (const name of ['PWD', 'OLDPWD', 'SHLVL', '_']) delete started[name] // set by the shell
  expect(started).toMatchObject({ npm_config_registry: 'http://127.0.0.1:1/', EDITOR: 'vi' })
  expect(projectProcessEnvironment(started)).toEqual(own)
})

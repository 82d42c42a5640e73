import { glob, readFile } from 'node:fs/promises'
import { join } from 'node:path'
// @ts-expect-error The analyzer's types leave out its functions.
import { create, ts } from '@custom-elements-manifest/analyzer'
// @ts-expect-error Its Lit plugin has none.
import { litPlugin } from '@custom-elements-manifest/analyzer/src/features/framework-plugins/lit/lit.js'
import { expect, test } from 'vitest'

interface Named {
  name: string
  description?: string
  deprecated?: string
}

type Declaration = Named & { tagName?: string } & Partial<Record<(typeof LISTS)[number], Named[]>>

const LISTS = ['attributes', 'events', 'slots', 'cssParts', 'cssProperties'] as const
const here = import.meta.dirname

test('the contract is what the analyzer finds in the components, and the types name the same tags', async () => {
  const declarations = await analyzeComponents()
  const contract = {
    schemaVersion: '1.0.0',
    modules: [{ kind: 'javascript-module', path: 'ui/1/index.js', declarations }],
  }
  await expect(`${JSON.stringify(contract, null, 2)}\n`).toMatchFileSnapshot('ui/1/custom-elements.json')

  const types = await readFile(join(here, 'ui/1/index.d.ts'), 'utf8')
  const typed = types.match(/brv-[a-z-]+(?=': Brv)/g)!
  expect(typed.toSorted()).toEqual(declarations.map(({ tagName }) => tagName))
})

/** The components without their members and base classes, which aren't part of the contract. */
async function analyzeComponents() {
  const paths = (await Array.fromAsync(glob('src/components/*.ts', { cwd: here }))).toSorted()
  const parse = async (path: string) =>
    ts.createSourceFile(path, await readFile(join(here, path), 'utf8'), ts.ScriptTarget.Latest, true)
  const { modules } = create({ modules: await Promise.all(paths.map(parse)), plugins: litPlugin() })
  const outline = ({ name, description, deprecated }: Named) => ({ name, description, deprecated })
  return (modules as { declarations: Declaration[] }[])
    .flatMap(({ declarations }) => declarations)
    .filter(({ tagName }) => tagName)
    .toSorted((a, b) => a.tagName!.localeCompare(b.tagName!, 'en'))
    .map((declaration) => ({
      kind: 'class',
      customElement: true,
      tagName: declaration.tagName,
      ...outline(declaration),
      ...Object.fromEntries(LISTS.map((list) => [list, declaration[list]?.map(outline) ?? []])),
    }))
}

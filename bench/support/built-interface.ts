import { openInterface } from '../../tests/support/browser.ts'
import serveInterface from '../../tests/support/vitest/interface-server.ts'

/** The built interface for a bench. Close it with `await using`. */
export async function openBuiltInterface() {
  let url = ''
  const close = await serveInterface({
    provide: (build, address) => {
      if (build === 'interfaceUrl') url = address
    },
  })
  const app = await openInterface(url)
  return {
    openPage: (...page: Parameters<typeof app.openPage>) => app.openPage(...page),
    async [Symbol.asyncDispose]() {
      await app[Symbol.asyncDispose]()
      await close()
    },
  }
}

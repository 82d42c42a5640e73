import { spawnSync } from 'node:child_process'
import { expect, test } from 'vitest'

/** Runs a program that gets no inotify instance. */
const withoutInotify = (...command: string[]) =>
  spawnSync(
    'unshare',
    [
      '--user',
      '--map-root-user',
      'sh',
      '-c',
      'echo 0 >/proc/sys/user/max_inotify_instances && exec "$@"',
      'sh',
      ...command,
    ],
    { encoding: 'utf8', timeout: 30_000 },
  )

test.skipIf(withoutInotify('true').status !== 0)(
  'a watch that the computer has no room for is refused',
  () => {
    const script = `
    import { watchFolder } from ${JSON.stringify(new URL('folder-watch.ts', import.meta.url))}
    await watchFolder('.', [], {}).catch((error) => console.log(error.code))`
    expect(withoutInotify(process.execPath, '--input-type=module', '-e', script).stdout).toBe('EMFILE\n')
  },
)

/*
 * Checks the listing of changes and the before and after view of one file against real
 * repositories, which the git program builds in temporary folders. Each test first puts the folder
 * into a known state by committing, editing, staging or unindexing files, then compares the
 * answers with exact entries. Order matters in the setup, because what is written after `git add`
 * or the commit is what counts as changed. The last test also looks for marker files that a filter
 * or hook would leave behind.
 */
import { execFileSync } from 'node:child_process'
import { chmod, cp, mkdir, readdir, rename, rm, symlink, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import { listWorkspaceGitChanges, readWorkspaceGitFile } from './index.ts'

async function repository() {
  const folder = await temporaryFolder()
  const git = (...args: string[]) => {
    // The identity goes with each call, so commits work on a machine where git has none
    // configured.
    const person = ['-c', 'user.name=A', '-c', 'user.email=a@example.com']
    return execFileSync('git', ['-C', folder, ...person, ...args], { encoding: 'utf8' })
  }
  const write = (path: string, content: string | Buffer) => writeFile(join(folder, path), content)
  git('init', '-q')
  return { folder, git, write }
}

test('a folder without a repository of its own has no changes to show', async () => {
  const { folder, write } = await repository()
  // This folder lies inside a repository but has no `.git` of its own. Git would search upwards
  // and find the outer one, whose changes must not show here.
  await mkdir(join(folder, 'inner'))
  // As on a Mac without its developer tools. Only a repository is worth the question whether to install them.
  await write('git', '#!/bin/sh\necho xcode-select: note: No developer tools were found >&2; exit 1')
  await chmod(join(folder, 'git'), 0o755)
  // The folder comes first on the path, so its failing `git` is found before the real one.
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  onTestFinished(() => void vi.unstubAllEnvs())
  for (const path of [await temporaryFolder(), join(folder, 'inner')]) {
    expect(await listWorkspaceGitChanges({ workspacePath: path })).toEqual({ available: false, changes: [] })
    await expect(readWorkspaceGitFile({ workspacePath: path }, 'a')).rejects.toMatchObject({ code: 'ENOENT' })
  }
})

test('before the first commit every file is new', async () => {
  const { folder, git, write } = await repository()
  await write('staged.txt', 'a\nb\n')
  git('add', '.')
  await write('new.txt', 'a\nb\nc\n')
  // Git lists this inner repository as `library/`, and readChanges drops entries that end in a
  // slash, so it is missing below.
  git('init', '-q', 'library')
  expect(await listWorkspaceGitChanges({ workspacePath: folder })).toEqual({
    available: true,
    changes: [
      { path: 'new.txt', kind: 'added', untracked: true, lines: { added: 3, removed: 0 } },
      { path: 'staged.txt', kind: 'added', lines: { added: 2, removed: 0 } },
    ],
  })
  // Without a commit there is no earlier side, so `before` is null even for a staged file.
  expect(await readWorkspaceGitFile({ workspacePath: folder }, 'staged.txt')).toMatchObject({
    before: null,
    after: { content: 'a\nb\n' },
  })
})

test('changes since the last commit are listed and shown side by side', async () => {
  const { folder, git, write } = await repository()
  // The last name is also a pattern to git, yet must be found as a plain file name.
  const files = ['changed', 'gone', 'moved', 'unindexed', 'unindexed-same', 'unindexed-mode', '*.txt']
  for (const file of files) await write(file, `${file}\n`)
  await write('binary', Buffer.from([0, 1]))
  await symlink('gone', join(folder, 'link'))
  git('add', '.')
  git('commit', '-qm', 'First')
  // With this off, the later chmod of `unindexed-mode` is no change, so that file must not be
  // listed.
  git('config', 'core.filemode', 'false')
  const head = git('rev-parse', 'HEAD').trim()

  await write('changed', 'changed\nmore\n')
  await write('*.txt', 'star\n')
  await write('binary', Buffer.from([0, 2]))
  await rm(join(folder, 'gone'))
  await rename(join(folder, 'moved'), join(folder, 'moved here'))
  // These files leave the index but stay on disk. Git then reports each as both removed and
  // untracked, and readChanges settles it by comparing the file with the commit.
  git('rm', '-q', '--cached', 'unindexed', 'unindexed-same', 'unindexed-mode')
  await write('unindexed', 'other\n')
  await chmod(join(folder, 'unindexed-mode'), 0o755)
  await rm(join(folder, 'link'))
  // This makes 307,200 bytes. The entry expected below has no line counts, as countLines gives
  // none for content that is absent or cut short.
  await write('large', Buffer.alloc(300 * 1024, 'a\n'))

  const lines = (added: number, removed: number) => ({ lines: { added, removed } })
  const { changes, ...rest } = await listWorkspaceGitChanges({ workspacePath: folder })
  expect(rest).toEqual({ available: true, head })
  // The listing is sorted by a collator, whose order depends on the locale, so the test sorts
  // again by plain comparison.
  expect(changes.toSorted((a, b) => (a.path < b.path ? -1 : 1))).toEqual([
    { path: '*.txt', kind: 'modified', ...lines(1, 1) },
    { path: 'binary', kind: 'modified' },
    { path: 'changed', kind: 'modified', ...lines(1, 0) },
    { path: 'gone', kind: 'removed', ...lines(0, 1) },
    { path: 'large', kind: 'added', untracked: true },
    { path: 'link', kind: 'removed', ...lines(0, 1) },
    { path: 'moved', kind: 'removed', ...lines(0, 1) },
    { path: 'moved here', kind: 'added', untracked: true, ...lines(1, 0) },
    { path: 'unindexed', kind: 'modified', untracked: true, ...lines(1, 1) },
  ])

  const file = (path: string) => readWorkspaceGitFile({ workspacePath: folder }, path)
  expect(await file('*.txt')).toEqual({
    path: '*.txt',
    before: { binary: false, content: '*.txt\n' },
    after: { path: '*.txt', size: 5, binary: false, content: 'star\n' },
  })
  // Git counted no lines for this file, so each side is reduced to the binary mark.
  expect(await file('binary')).toEqual({ path: 'binary', before: { binary: true }, after: { binary: true } })
  expect(await file('gone')).toMatchObject({ before: { content: 'gone\n' }, after: null })
  // The committed side is a link, which isn't shown, and the working side is gone. Both are null,
  // and only the flag tells this from an absent file.
  expect(await file('link')).toEqual({ path: 'link', before: null, after: null, unsupported: true })
  await expect(file('unindexed-same')).rejects.toThrow('Changed file not found')
  for (const path of ['', 'a/./b', '/etc/passwd', 'a\\b', '../a', 'sub/.git/config'])
    await expect(file(path)).rejects.toThrow('Invalid workspace path')
})

test('a folder from elsewhere shows its changes without running its programs', async () => {
  const { folder, git, write } = await repository()
  await write('a.txt', 'a\n')
  await write('same', 'same\n')
  git('add', '.')
  git('commit', '-qm', 'First')
  // Git runs this hook after it writes its index, so a file named `hooked` would betray the run.
  await write('.git/hooks/post-index-change', `#!/bin/sh\ntouch '${folder}/hooked'`)
  await chmod(join(folder, '.git/hooks/post-index-change'), 0o755)
  await utimes(join(folder, 'same'), 1, 1) // git notes the new time in its index
  // The filter's name holds an equals sign, and git splits a `-c` setting at the first one, so
  // such an option can't name this filter.
  await write('.gitattributes', '*.txt filter=a=b')
  git('config', 'filter.a=b.clean', `touch '${folder}/ran'; cat`)
  // For a required filter, git treats a missing or failing command as an error instead of passing
  // the content through.
  git('config', 'filter.a=b.required', 'true')
  await write('a.txt', 'b\n')

  const shown = async (project: { origin: 'opened'; engagedAt?: string }) =>
    (await listWorkspaceGitChanges({ workspacePath: folder, ...project })).changes.map(({ path }) => path)
  expect(await shown({ origin: 'opened' })).toEqual(['.gitattributes', 'a.txt'])
  expect(await readdir(folder)).not.toContain('ran')
  // Once engaged, the project's filter may run. The file it makes can itself turn up as untracked,
  // so only `a.txt` is asked for.
  expect(await shown({ origin: 'opened', engagedAt: '2026-01-01' })).toContain('a.txt')
  expect(await readdir(folder)).toContain('ran')
  // The hook must stay silent in both readings, even for the engaged project.
  expect(await readdir(folder)).not.toContain('hooked')

  // A download can hold a repository's files openly, where no `.git` folder would get through.
  const open = await temporaryFolder()
  await cp(join(folder, '.git'), open, { recursive: true })
  // This setting names the folder as its own working tree, so git could accept it although it has
  // no `.git`.
  execFileSync('git', ['config', '--file', join(open, 'config'), 'core.worktree', '.'])
  expect(await listWorkspaceGitChanges({ workspacePath: open })).toEqual({ available: false, changes: [] })
})

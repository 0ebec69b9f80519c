/*
 * Lets tests ask the git service through its own channels and builds real repositories on disk for
 * it to work on. An answer leaves the registry as packed bytes and is unpacked here, so tests see
 * what has passed through the frame format. The repositories are made with the git program itself.
 */
import type { PackedValue } from '#shared/bridgeFrames.ts'
import type { RequestAnswer, RequestArgs, RequestChannel } from '#shared/channels/channels.ts'
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { vi } from 'vitest'
import { createGitArea } from '#main/git/gitArea.ts'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { unpackValue } from '#shared/bridgeFrames.ts'
import { silentPage } from './silentPage.ts'

/** The service for workspace folders as the program runs it. */
export function openGitService() {
  const log = { error: vi.fn(), warn: vi.fn(), info: vi.fn(), debug: vi.fn() }
  const channels = createChannelRegistry()
  const area = createGitArea({ log })
  area.register(channels)
  return {
    ask: async <C extends RequestChannel>(channel: C, ...args: RequestArgs<C>) => unpackValue((await channels.answer(silentPage(), channel, args) as PackedValue).bytes) as RequestAnswer<C>,
    stop: () => area.stop!(),
  }
}

/** A new folder below the test's home, with git's commands and the files in it. */
export function createTestFolder(name = 'repository') {
  // Git reports paths with symbolic links resolved, so a home behind a link would make comparisons
  // with `path` fail.
  const path = mkdtempSync(join(realpathSync(homedir()), `${name}-`))
  // The identity lets commits work in clones and submodules that have none configured. A failing
  // command throws, and output keeps its final line break, so callers trim it or compare with it.
  const git = (...args: string[]) => execFileSync('git', ['-c', 'user.name=Test', '-c', 'user.email=test@example.org', ...args], { cwd: path, encoding: 'utf8', stdio: 'pipe' })
  const put = (file: string, content: string) => {
    mkdirSync(dirname(join(path, file)), { recursive: true })
    writeFileSync(join(path, file), content)
  }
  return {
    path,
    git,
    put,
    read: (file: string) => readFileSync(join(path, file), 'utf8'),
    commit(files: Record<string, string>, message = 'Change') {
      Object.entries(files).forEach(([file, content]) => put(file, content))
      git('add', '--all')
      git('commit', '--quiet', '--message', message)
    },
    remove: () => rmSync(path, { recursive: true, force: true }),
  }
}

export type TestFolder = ReturnType<typeof createTestFolder>

export function createTestRepository(files: Record<string, string> = { 'file.txt': 'one\n' }): TestFolder {
  const folder = createTestFolder()
  folder.git('init', '--quiet', '--initial-branch', 'main')
  // Stored as well, because git commands that the service runs here do not get the `-c` options of
  // `folder.git`.
  folder.git('config', 'user.name', 'Test')
  folder.git('config', 'user.email', 'test@example.org')
  // Git refuses a commit without changes, so with no files `main` has no commit yet.
  if (Object.keys(files).length > 0)
    folder.commit(files, 'First')
  return folder
}

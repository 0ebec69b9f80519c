/*
 * Checks which file versions useFolderChanges regards as seen by the user, and which of them a
 * commit passes on. A stubbed desktop process answers by channel, and the tests call refresh
 * themselves after changing its answers.
 */
import { expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { useFolderChanges } from './useFolderChanges.ts'

vi.mock('#ui/core/desktop.ts', async original => ({ ...await original<object>(), requireDesktopApi: () => globalThis.desktopApi }))

it('has seen of a file what is on the screen, also while its selected lines keep that from being renewed', async () => {
  let version = 'first'
  /** The version of the open file, whose lines are read after the list. */
  let laterVersion: string | undefined
  // The list and the open file are separate requests, so laterVersion can let the file change
  // between the two.
  const answers: Record<string, () => object> = {
    'workspaceGit:getStatus': () => ({ isGitRepository: true, files: [{ repoPath: 'a.txt' }, { repoPath: 'b.txt' }], seen: { 'a.txt': version, 'b.txt': version } }),
    'workspaceGit:getFileDiff': () => ({ repoPath: 'a.txt', staged: {}, unstaged: { diff: laterVersion ?? version }, mark: laterVersion ?? version }),
  }
  vi.stubGlobal('desktopApi', { sendAndReceive: async (channel: string) => ({ status: 200, data: answers[channel]!() }) })
  // The composable runs outside a component here, so it gets a detached scope for its effects.
  const changes = effectScope(true).run(() => useFolderChanges(() => '/work'))!
  await changes.refresh()
  expect(changes.seen.value).toEqual({ 'a.txt': 'first', 'b.txt': 'first' })

  changes.isHeld.value = true
  version = 'second'
  await changes.refresh()
  // The held diff of 'a.txt' still shows 'first', so its seen version stays too; 'b.txt' is not
  // open and takes the new one from the list.
  expect([changes.diff.value?.unstaged.diff, changes.seen.value]).toEqual(['first', { 'a.txt': 'first', 'b.txt': 'second' }])
  changes.isHeld.value = false
  await changes.refresh()
  expect(changes.seen.value).toEqual({ 'a.txt': 'second', 'b.txt': 'second' })
  laterVersion = 'third'
  await changes.refresh()
  // For the open file the mark that came with its lines wins over the version in the list.
  expect([changes.diff.value?.unstaged.diff, changes.seen.value]).toEqual(['third', { 'a.txt': 'third', 'b.txt': 'second' }])

  // A closed file stays closed when the folder is looked at again.
  changes.closeFile()
  await changes.refresh()
  expect([changes.repoPath.value, changes.diff.value]).toEqual([undefined, undefined])
  changes.open('a.txt')
  await changes.refresh()
  expect(changes.diff.value?.repoPath).toBe('a.txt')
})

it('commits no file that somebody else has staged meanwhile', async () => {
  const files = [
    { repoPath: 'a.txt', hasStagedChanges: true },
    { repoPath: 'b.txt', hasUnstagedChanges: true },
    { repoPath: 'c.txt', hasUnstagedChanges: true },
  ]
  const sendAndReceive = vi.fn(async (channel: string, _request: { seen?: object }) => ({
    status: 200,
    data: channel === 'workspaceGit:getStatus' ? { isGitRepository: true, files, seen: { 'a.txt': '1', 'b.txt': '1', 'c.txt': '1' } } : {},
  }))
  vi.stubGlobal('desktopApi', { sendAndReceive })
  const changes = effectScope(true).run(() => useFolderChanges(() => '/work'))!
  await changes.refresh()
  // The user ticks a file and commits at once.
  void changes.stageFile(changes.files.value[1]!)
  await changes.commit('Change', false)
  // 'a.txt' was staged already and 'b.txt' has just been ticked, though its staging was not
  // awaited. 'c.txt' was never ticked, so it must not be named.
  expect(sendAndReceive.mock.calls.find(([channel]) => channel === 'workspaceGit:commit')![1].seen).toEqual({ 'a.txt': '1', 'b.txt': '1' })
})

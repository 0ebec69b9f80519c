import type { WorkspaceLocations } from './workspaceLocations.ts'
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { createReplacement } from './replacement.ts'

it('brings the old workspaces back when a restore fails half-way', async () => {
  const storageRoot = await mkdtemp(join(tmpdir(), 'replacement-'))
  const write = async (folder: string, text: string) => {
    await mkdir(join(storageRoot, folder), { recursive: true })
    await writeFile(join(storageRoot, folder, 'vorn.cloud.db'), text)
  }
  // The two texts tell the folders apart afterwards: "new" under `workspaces/default` would mean
  // that the rename was not undone.
  await write('workspaces/default', 'old')
  await write('arriving', 'new')
  const replacement = createReplacement({
    storageRoot,
    locations: {
      isAnyLocked: () => false,
      customFolders: () => [],
      // Even with no old slugs, the plan puts the `workspaces` folder aside as a whole.
      allFolders: async () => [],
      withLock: (_: string[], work: () => Promise<void>) => work(),
      // Called after both renames, so the undo has work to do: "arriving" goes back first, then
      // the emptied `workspaces` is removed to make room for the old one.
      replaceAll: async () => { throw new Error('The disk is full') },
    } as unknown as WorkspaceLocations,
    databases: { closeBelow: async () => {} } as never,
    closeWorkspace: async () => {},
    forgetWorkspace: vi.fn(),
    clearAreas: async () => [],
    log: console,
  })
  await expect(replacement.replaceAll([{ slug: 'default', folder: join(storageRoot, 'arriving'), elsewhere: [] }])).rejects.toThrow('The disk is full')
  expect(await readFile(join(storageRoot, 'workspaces', 'default', 'vorn.cloud.db'), 'utf8')).toBe('old')
  // No plan is left that the next start would carry out.
  expect((await readdir(storageRoot)).sort()).toEqual(['arriving', 'workspaces'])
  await rm(storageRoot, { recursive: true })
})

/*
 * Checks which workspaces are listed for found files, how they are flagged, and that a shown name
 * stays short.
 */
import type { FoundFile } from './lostWorkspaces.ts'
import { expect, it } from 'vitest'
import { DEFAULT_VORN_WORKSPACE_ID } from '#ui/data/workspaces/workspacePaths.ts'
import { listLostWorkspaces } from './lostWorkspaces.ts'

/**
 * Each id also serves as name and slug, so an empty id leaves all three empty.
 */
const file = (path: string, mtimeMs: number, ...ids: string[]): FoundFile => ({ path, mtimeMs, size: 1, hasVornMarkers: true, workspaces: ids.map(id => ({ id, name: id, slug: id })), loadBytes: async () => new Uint8Array() })

it('knows the files of workspaces that exist, and never takes a list of workspaces for their data', () => {
  // "list" names the default workspace and "work", but only the default one is taken from it;
  // "nameless" gives no entry.
  const files = [file('old', 1, 'work'), file('new', 2, 'work'), file('list', 3, DEFAULT_VORN_WORKSPACE_ID, 'work'), file('gone', 1, 'gone'), file('nameless', 1, '')]
  const entries = listLostWorkspaces(files, ['work', DEFAULT_VORN_WORKSPACE_ID], 'work')
  expect(entries.map(({ file, workspace, isKnown, isActive }) => [file.path, workspace.id, isKnown, isActive])).toEqual([
    ['old', 'work', true, true],
    ['new', 'work', true, true],
    ['list', DEFAULT_VORN_WORKSPACE_ID, true, false],
    ['gone', 'gone', false, false],
  ])
})

it('shows no name that would hold up the list of workspaces at each start', () => {
  // One letter followed by 200,000 combining accents: a name of 200,001 characters that looks like
  // a single one.
  const [entry] = listLostWorkspaces([{ ...file('evil', 1), workspaces: [{ id: 'a', name: `a${'\u0301'.repeat(200_000)}`, slug: 'a' }] }], [])
  expect(entry!.workspace.name.length).toBeLessThan(1000)
})

import type { LostWorkspaceFile } from '#shared/channels/workspaceArchives.ts'
import type { ColorIcon } from '#ui/data/schema/selections.ts'
import type { RecoveredWorkspace } from '#ui/data/workspaces/archives/recovery.ts'
import { parseWorkspaceJsonColumn } from '#ui/data/database/parseWorkspaceJsonColumn.ts'
import { withShowableTexts } from '#ui/data/environments/foreignVariables.ts'
import { DEFAULT_VORN_WORKSPACE_ID } from '#ui/data/workspaces/workspacePaths.ts'

export interface FoundFile extends LostWorkspaceFile { loadBytes: () => Promise<Uint8Array<ArrayBuffer>> }

/** One workspace that a found file names. */
export interface LostWorkspaceEntry {
  file: FoundFile
  workspace: RecoveredWorkspace['workspace']
  /** An older state of a workspace that exists, or that of another computer. */
  isKnown: boolean
  /** An older state of the open workspace, which can be restored. */
  isActive: boolean
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** The default workspace's database also lists all others; the data in it are its own, and must not come back under their names. */
function ownRows({ workspaces }: FoundFile): FoundFile['workspaces'] {
  const own = workspaces.filter(({ id }) => id === DEFAULT_VORN_WORKSPACE_ID)
  return own.length > 0 ? own : workspaces
}

export function listLostWorkspaces(files: FoundFile[], knownIds: string[], activeId?: string): LostWorkspaceEntry[] {
  return files.flatMap(file => ownRows(file).flatMap(({ id, name, slug, colorIcon, extras }) => {
    if (!isText(id) || !isText(name) || !isText(slug))
      return []
    const workspace = {
      id,
      name: withShowableTexts({ name }).name,
      slug,
      colorIcon: parseWorkspaceJsonColumn<ColorIcon>(colorIcon),
      extras: parseWorkspaceJsonColumn<Record<string, unknown>>(extras),
    }
    return [{ file, workspace, isKnown: knownIds.includes(id), isActive: id === activeId }]
  }))
}

/*
 * Checks a trimmed workspace name and answers with the first problem in a fixed order: missing,
 * reserved, too long, duplicate.
 */
import type { WorkspaceRow } from '#ui/data/schema/schema.ts'
import { MAX_NAME_LENGTH } from '#ui/core/texts/names.ts'

const RESERVED = 'default'

interface NameProblem { key: string, values?: Record<string, unknown> }

/** Why a workspace cannot have this name, as a message; nothing when it can. */
export function workspaceNameProblem(
  name: string,
  workspaces: readonly Pick<WorkspaceRow, 'id' | 'name'>[],
  edited?: Pick<WorkspaceRow, 'id' | 'name'>,
): NameProblem | undefined {
  const text = name.trim()
  const lower = text.toLowerCase()
  const problem = (key: string, values?: NameProblem['values']) => ({ key: `workspaces.workspaceForm.${key}`, values })
  if (!text)
    return problem('nameRequired')
  if (text === RESERVED)
    return problem('reservedWorkspaceName')
  // A name unchanged apart from its case skips the length and duplicate checks: `WORK` passes
  // while `Work` is edited. A new workspace has no old name, so this never matches for it.
  if (lower === edited?.name.toLowerCase())
    return undefined
  if (text.length > MAX_NAME_LENGTH)
    return problem('nameTooLong', { length: text.length, max: MAX_NAME_LENGTH })
  return workspaces.some(other => other.id !== edited?.id && other.name.toLowerCase() === lower) ? problem('duplicateWorkspaceName') : undefined
}

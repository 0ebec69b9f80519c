import type { ToolRow } from '../schema/schema.ts'
import { withWorkspaceDatabase } from '../exchange/withWorkspaceDatabase.ts'
import { schemaTools } from '../schema/schema.ts'
import { useWorkspacesStore } from '../workspaces/workspacesStore.ts'

/** The tools of all workspaces but the open one. Throws when a workspace cannot be read. */
export async function fetchToolsElsewhere(): Promise<ToolRow[]> {
  const { workspaces, activeWorkspace } = useWorkspacesStore()
  const tools: ToolRow[] = []
  for (const workspace of workspaces.filter(({ id }) => id !== activeWorkspace?.id))
    tools.push(...await withWorkspaceDatabase(workspace, db => db.select().from(schemaTools)))
  return tools
}

import type { ToolRow } from '#ui/data/schema/schema.ts'
import { withWorkspaceDatabase } from '#ui/data/exchange/withWorkspaceDatabase.ts'
import { schemaTools } from '#ui/data/schema/schema.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'

/** Those of all workspaces but the open one. Throws when one of them cannot be read. */
export async function fetchToolsElsewhere(): Promise<ToolRow[]> {
  const { workspaces, activeWorkspace } = useWorkspacesStore()
  const tools: ToolRow[] = []
  for (const workspace of workspaces.filter(({ id }) => id !== activeWorkspace?.id))
    tools.push(...await withWorkspaceDatabase(workspace, db => db.select().from(schemaTools)))
  return tools
}

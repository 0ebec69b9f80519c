import type { WorkspaceDatabase } from '#ui/data/database/workspaceDatabase.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { eq } from 'drizzle-orm'
import { schemaSettings as settings, schemaKnowledgeStacks as stacks } from '#ui/data/schema/schema.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { withDefaults } from '../records/knowledgeStacks.ts'
import { hasClassicStore } from '../records/nextGenMarker.ts'
import { withUsersPause } from '../records/usersPause.ts'

/** A classic stack no longer follows its sources, since nobody could resume it. Other files may live by their copy alone and stay as they are. */
function withoutFollowing({ files, folders }: KnowledgeStackRow): Partial<KnowledgeStackRow> {
  return {
    files: files?.map(file => file.loadMode === 'sync' ? { ...file, loadMode: 'dynamic' } : file),
    folders: folders?.map(folder => ({ ...folder, watchMode: 'manual' })),
  }
}

/** Stacks that somebody else may have made read no file and send nothing to their model before the user composes them. New stacks do not begin with the maker's model. */
export async function putStacksToRest(db: WorkspaceDatabase): Promise<void> {
  for (const stack of (await db.select().from(stacks)).map(withDefaults)) {
    const atRest = hasClassicStore(stack) ? withoutFollowing(stack) : { extras: withUsersPause(stack.extras, { isAtRest: true }) }
    await db.update(stacks).set(atRest).where(eq(stacks.id, stack.id))
  }
  await db.delete(settings).where(eq(settings.key, SETTINGS_KEYS.KNOWLEDGE_STACK.COMPOSE_DEFAULTS))
}

import type { RequestAnswer, RequestArgs } from '#shared/channels/channels.ts'
import type { KnowledgeStoreRequests } from '#shared/channels/knowledgeStore.ts'
import { CLASSIC_EXTRAS, CLASSIC_READS, CLASSIC_WRITES } from '#shared/channels/knowledgeClassic.ts'
import { untilAborted } from '#shared/untilAborted.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { isInClassicStore } from '../records/knowledgeStacks.ts'

type NameOf<Channel> = Channel extends `knowledgeStackV2SqliteVec:${infer Name}` ? Name : never
type StoreRequestName = NameOf<keyof KnowledgeStoreRequests>
type StoreChannel<Name extends StoreRequestName> = `knowledgeStackV2SqliteVec:${Name}`

/** Requests that stores of the older kind answer, too, by their names there. */
const CLASSIC_NAMES: Partial<Record<string, string>> = {
  ...Object.fromEntries([...CLASSIC_READS, ...CLASSIC_WRITES, ...CLASSIC_EXTRAS].map(name => [name, name])),
  createDb: 'createPgliteDb',
}

/** Asks the store of a stack of the open workspace, whichever kind it is. Nobody waits for it any longer than the signal says. */
export async function askStore<Name extends StoreRequestName>(
  name: Name,
  request: Omit<RequestArgs<StoreChannel<Name>>[0], 'workspaceSlug'>,
  signal?: AbortSignal,
): Promise<RequestAnswer<StoreChannel<Name>>> {
  const workspaceSlug = useWorkspacesStore().activeWorkspace?.slug
  const classicName = CLASSIC_NAMES[name]
  const isClassic = classicName && 'knowledgeStackId' in request && await isInClassicStore(request.knowledgeStackId as string)
  const channel = (isClassic ? `knowledgeStack:${classicName}` : `knowledgeStackV2SqliteVec:${name}`) as StoreChannel<Name>
  const answer = requireDesktopApi().sendAndReceive(channel, ...[{ ...request, workspaceSlug }] as unknown as RequestArgs<StoreChannel<Name>>)
  return signal ? untilAborted(answer, signal) : answer
}

/** A stack that was never composed has no store yet; one of a restored workspace has lost it. */
export function isMissingStore(error: unknown): boolean {
  return /Vector dimensions are required|no such table|PGLite database not found/i.test((error as Error | undefined)?.message ?? '')
}

import type { RequestAnswer, RequestArgs } from '#shared/channels/channels.ts'
import type { KnowledgeStoreRequests } from '#shared/channels/knowledgeStore.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { untilAborted } from '#ui/models/call/untilAborted.ts'

type NameOf<Channel> = Channel extends `knowledgeStackV2SqliteVec:${infer Name}` ? Name : never
type StoreRequestName = NameOf<keyof KnowledgeStoreRequests>

/** Asks the store of a stack of the open workspace. Nobody waits for it any longer than the signal says. */
export async function askStore<Name extends StoreRequestName>(name: Name, request: Omit<RequestArgs<`knowledgeStackV2SqliteVec:${Name}`>[0], 'workspaceSlug'>, signal?: AbortSignal): Promise<RequestAnswer<`knowledgeStackV2SqliteVec:${Name}`>> {
  const workspaceSlug = useWorkspacesStore().activeWorkspace?.slug
  const answer = requireDesktopApi().sendAndReceive(`knowledgeStackV2SqliteVec:${name}`, ...[{ ...request, workspaceSlug }] as unknown as RequestArgs<`knowledgeStackV2SqliteVec:${Name}`>)
  return signal ? untilAborted(answer, signal) : answer
}

/** A stack that was never composed has no store yet; one of a restored workspace has lost it. */
export const isMissingStore = (error: unknown): boolean => /Vector dimensions are required|no such table/i.test((error as Error | undefined)?.message ?? '')

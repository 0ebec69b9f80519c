import type { FeatureChatHandoff } from '#ui/core/featureChatHandoff.ts'
import { useRouter } from 'vue-router'
import { conversationRoute } from '#ui/core/conversationRoute.ts'
import { setFeatureChatHandoff } from '#ui/core/featureChatHandoff.ts'
import { generateId } from '#ui/core/generateId.ts'

const queryOfKind = { agentMode: 'cd', crewMode: 'crew', personaMode: 'pm' }

/** Opens a new chat that a studio item has prepared. */
export function useStartFeatureChat() {
  const router = useRouter()

  async function startFeatureChat({ handoff }: { handoff: FeatureChatHandoff }): Promise<void> {
    const cid = generateId()
    setFeatureChatHandoff(handoff, cid)
    const kind = handoff.conversationKind && queryOfKind[handoff.conversationKind]
    await router.push(conversationRoute({ cid, query: kind ? { t: kind } : undefined }))
  }

  return { startFeatureChat }
}

/*
 * Opens a chat under a fresh id and leaves the prepared handoff under that id, which is what links
 * the two.
 */
import type { FeatureChatHandoff } from '#ui/core/conversations/featureChatHandoff.ts'
import { useRouter } from 'vue-router'
import { kindOfHandoff } from '#ui/core/conversations/conversationKinds.ts'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { setFeatureChatHandoff } from '#ui/core/conversations/featureChatHandoff.ts'
import { generateId } from '#ui/core/generateId.ts'

/** Opens a new chat that a studio item has prepared. */
export function useStartFeatureChat() {
  const router = useRouter()

  async function startFeatureChat({ handoff }: { handoff: FeatureChatHandoff }): Promise<void> {
    const cid = generateId()
    // The handoff is stored before the route changes, so it is already there when the chat's page
    // opens.
    setFeatureChatHandoff(handoff, cid)
    const mnemonic = kindOfHandoff(handoff.conversationKind)?.mnemonic
    await router.push(conversationRoute({ cid, query: mnemonic ? { t: mnemonic } : undefined }))
  }

  return { startFeatureChat }
}

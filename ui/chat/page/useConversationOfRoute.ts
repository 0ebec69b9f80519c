import type { LocationQuery } from 'vue-router'
import { computed, onScopeDispose, watch } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { kindOfFlags } from '#ui/core/conversations/conversationKinds.ts'
import { conversationIdOfPath, conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { DEFAULT_ORPHANAGE_PROJECT_ID } from '#ui/data/folders.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { attendedSplit } from '../session/attendedSplit.ts'
import { useSplitSubmittingFlag } from '../session/splitState.ts'

const textOf = (value: unknown) => typeof value === 'string' && value ? value : undefined

/** The new conversation that was begun last, and the address that began it: a user who returns from another page finds it as it was. */
let begun: { address: string, conversationId: string } | undefined

/** Ends the watch for the open conversation's deletion, which runs while another page shows. */
let stopWaiting = () => {}

/** Opens the conversation that the address names, and gives a new one its address once it is saved. It stays while other pages are open. */
export function useConversationOfRoute() {
  const route = useRoute()
  const router = useRouter()
  const session = useActiveTextConversationSession()
  const projects = useConversationTextProjectsStore()
  const projectOfRoute = () => textOf(route.query.project) ?? projects.defaultProjectId ?? undefined

  /** Whether the address asks for the new conversation that is open: it stays, with all that was chosen for it. */
  function isBegunHere(): boolean {
    const { id, projectId } = session.activeConversation
    if (begun?.conversationId !== id)
      return false
    const { fullPath, path, query } = router.resolve(begun.address)
    const wishOf = ({ project, ...wish }: LocationQuery) => JSON.stringify(wish)
    const isSameWish = path === route.path && !query.preset && wishOf(query) === wishOf(route.query)
    // A conversation whose first prompt is on its way is no longer new.
    const isSending = session.availableSplits.some(split => useSplitSubmittingFlag(split.id).value)
    return fullPath === route.fullPath || (isSameWish && !isSending && projectId === (projectOfRoute() ?? DEFAULT_ORPHANAGE_PROJECT_ID))
  }

  async function openAddress(address: string): Promise<void> {
    if (!route.path.startsWith('/c/t/'))
      return
    // Loading the open conversation again gives up another one that is still loading.
    if (isBegunHere()) {
      begun!.address = address
      return session.loadConversation({ conversationTextId: session.activeConversation.id })
    }
    const id = conversationIdOfPath(route.path)
    if (session.activeConversation.isVapor && id !== session.activeConversation.id)
      await session.reset()
    await projects.ensureLoaded()
    // The user may have gone to another address meanwhile.
    if (route.fullPath !== address)
      return
    await session.loadConversation({
      conversationTextId: id,
      projectId: projectOfRoute(),
      presetId: textOf(route.query.preset),
      conversationTypeMnemonic: textOf(route.query.t),
    })
    if (route.fullPath !== address)
      return
    const { id: openedId, isTransient, isVapor } = session.activeConversation
    if (!id) {
      begun = { address, conversationId: openedId }
    }
    else if (isTransient && openedId) {
      showAsNew()
      // A vapor conversation is gone with its page, as its user knows.
      if (openedId !== id && !isVapor)
        useAppToast().add({ severity: 'info', summary: t('conversation.missing'), life: 8000 })
    }
  }

  watch(() => route.fullPath, (address) => {
    const arrival: Promise<void> = openAddress(address).finally(() => session.arrival === arrival && (session.arrival = undefined))
    return session.arrival = arrival
  }, { immediate: true })

  /** An unsaved conversation gets the address of a new one: after a reload, one of its own would lead nowhere. */
  function showAsNew(): void {
    const place = router.resolve(conversationRoute({ query: route.query }))
    begun = { address: place.fullPath, conversationId: session.activeConversation.id }
    void router.replace(place)
  }

  const savedId = computed(() => session.activeConversation.isTransient ? undefined : session.activeConversation.id)
  watch(savedId, (id) => {
    // The first prompt did not go out, so its conversation is unsaved again.
    if (!id && conversationIdOfPath(route.path) === session.activeConversation.id)
      return showAsNew()
    if (!id || conversationIdOfPath(route.path) || !isBegunHere())
      return
    // The address of a vapor conversation tells its kind, since the conversation is gone once it was left.
    const { isVapor } = session.activeConversation
    begun = undefined
    void router.replace(conversationRoute({ cid: id, query: isVapor ? { t: kindOfFlags(session.activeConversation)?.mnemonic } : undefined }))
  }, { immediate: true })

  // A user who asks for a new conversation where one is open wants to write.
  onScopeDispose(router.afterEach(() => {
    const split = attendedSplit()
    if (split && isBegunHere())
      document.querySelector<HTMLElement>(`[id="split-${split.id}"] [data-composer]`)?.focus()
  }))

  stopWaiting()
  onScopeDispose(() => {
    stopWaiting = onDeleted('conversation', ids => ids.includes(session.activeConversation.id) && session.reset())
  })
  return session
}

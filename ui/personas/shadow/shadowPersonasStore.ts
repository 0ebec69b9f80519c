import type { NewShadowPersona } from '#ui/data/personas/shadowPersonas.ts'
import type { ShadowPersonaSettings } from '#ui/data/schema/personaRecords.ts'
import type { ShadowPersonaOutputRow, ShadowPersonaRow } from '#ui/data/schema/schema.ts'
import { useMediaQuery } from '@vueuse/core'
import { defineStore } from 'pinia'
import { computed, ref, shallowReactive, shallowRef, watch } from 'vue'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import {
  changeShadowPersonaSettings,
  createShadowPersonaRecord,
  deleteShadowPersonaOutput,
  deleteShadowPersonaRecord,
  listShadowPersonaOutputs,
  listShadowPersonas,
  updateShadowPersonaRecord,
} from '#ui/data/personas/shadowPersonas.ts'
import { useShadowRuns } from './shadowRuns.ts'

type Settings = ShadowPersonaSettings | null

/** Shadow personas, which of them the conversation on the screen has, and what they noticed there. */
export const useShadowPersonasStore = defineStore('shadowPersonas', () => {
  const session = useActiveTextConversationSession()
  const shadowPersonas = shallowRef<readonly ShadowPersonaRow[]>([])
  const outputs = shallowReactive(new Map<string, readonly ShadowPersonaOutputRow[]>())
  const isPanelOpen = ref(false)

  async function loadShadowPersonas(): Promise<void> {
    const rows = await listShadowPersonas()
    if (rows.isOk)
      shadowPersonas.value = rows.value
    else
      logError('Shadow personas could not be read', rows.error)
  }
  const loaded = loadShadowPersonas()

  const conversationId = computed(() => session.activeConversation.id)
  const settings = computed(() => session.activeConversation.shadowPersonaSettings ?? null)
  const attached = computed(() => shadowPersonas.value.find(({ id }) => id === settings.value?.shadowPersonaId))

  /**
   * In the order of the screen, since the shadow persona speaks of splits by their numbers. All visible
   * splits are watched when the settings name none, or only those of the conversation that this one was
   * copied from.
   */
  const watchedSplits = computed(() => {
    const named = session.availableSplits.filter(({ id }) => settings.value?.monitoredSplits.includes(id))
    return (named.length > 0 ? named : session.visibleSplits).map(({ id }) => id)
  })

  /** Changes the stored settings and those on the screen. A conversation that is not saved yet stores them with its row. */
  async function changeSettings(id: string, change: (settings: Settings) => Settings): Promise<Result<unknown>> {
    const { activeConversation } = session
    if (activeConversation.id === id && activeConversation.isTransient) {
      activeConversation.shadowPersonaSettings = change(activeConversation.shadowPersonaSettings ?? null)
      return Result.ok(true)
    }
    const changed = await changeShadowPersonaSettings(id, change)
    if (changed.isOk && session.activeConversation.id === id)
      session.activeConversation.shadowPersonaSettings = changed.value
    return changed
  }

  async function loadOutputs(id: string): Promise<void> {
    const rows = await listShadowPersonaOutputs(id)
    if (rows.isOk)
      outputs.set(id, rows.value)
    else
      logError('What shadow personas have written could not be read', rows.error)
  }

  /** Where the panel would cover the chat, it opens only when the user asks for it. */
  const isWide = useMediaQuery('(min-width: 1024px)')
  // A preset brings its shadow persona a moment after the conversation.
  watch([conversationId, () => settings.value?.shadowPersonaId], ([id], [before]) => {
    isPanelOpen.value = (isWide.value && settings.value?.isSidebarOpen === true) || (id === before && isPanelOpen.value)
  }, { immediate: true })
  watch([conversationId, attached], ([id, attached]) => attached && void loadOutputs(id), { immediate: true })

  const { clearQueue, dropAutomaticRuns, dropRunsOf, ...runs } = useShadowRuns({
    shadowPersonas,
    loaded,
    attached,
    settings,
    watchedSplits,
    changeSettings,
    onStored: loadOutputs,
  })

  /** What the user does to the conversation on the screen. */
  const change = (changes: Partial<ShadowPersonaSettings>) => changeSettings(conversationId.value, settings => settings && { ...settings, ...changes })

  return {
    ...runs,
    shadowPersonas,
    attached,
    settings,
    watchedSplits,
    isPanelOpen: computed(() => isPanelOpen.value),
    /** By shadow persona, the newest first. */
    outputs: computed(() => Map.groupBy(outputs.get(conversationId.value) ?? [], ({ shadowPersonaId }) => shadowPersonaId)),
    updateConversationSettings: change,
    /** Waits for the conversation that the user has just opened. */
    async togglePanel(isOpen = !isPanelOpen.value): Promise<void> {
      while (session.arrival)
        await session.arrival
      isPanelOpen.value = isOpen
      if (settings.value)
        void change({ isSidebarOpen: isOpen })
    },
    async attachShadowPersona(shadowPersonaId: string, monitoredSplits: string[] = watchedSplits.value): Promise<Result<unknown>> {
      const id = conversationId.value
      isPanelOpen.value = true
      await clearQueue(id)
      return changeSettings(id, () => ({
        shadowPersonaId,
        isActive: true,
        monitoredSplits: [...monitoredSplits],
        messageCountSinceProcess: 0,
        isSidebarOpen: true,
      }))
    },
    async detachShadowPersona(): Promise<Result<unknown>> {
      const id = conversationId.value
      isPanelOpen.value = false
      await clearQueue(id)
      return changeSettings(id, () => null)
    },
    /** Creates it, or changes the one with that id. */
    async saveShadowPersona(shadowPersona: NewShadowPersona): Promise<Result<ShadowPersonaRow>> {
      const { id, ...changes } = shadowPersona
      const saved = await (id ? updateShadowPersonaRecord(id, changes) : createShadowPersonaRecord(shadowPersona))
      if (saved.isErr)
        return saved
      await loadShadowPersonas()
      if (saved.value.config.updateTrigger === 'manual')
        await dropAutomaticRuns(saved.value.id)
      return saved
    },
    async deleteShadowPersona(id: string): Promise<Result<unknown>> {
      const deleted = await deleteShadowPersonaRecord(id)
      if (deleted.isErr)
        return deleted
      await dropRunsOf(id)
      if (settings.value?.shadowPersonaId === id)
        session.activeConversation.shadowPersonaSettings = null
      await loadShadowPersonas()
      return deleted
    },
    async deleteOutput({ id, conversationId }: ShadowPersonaOutputRow): Promise<Result<unknown>> {
      const deleted = await deleteShadowPersonaOutput(id)
      await loadOutputs(conversationId)
      return deleted
    },
  }
})

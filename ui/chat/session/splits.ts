import type { ChatSplit, SplitAttributes, SplitRenderingProps } from './chatSplit.ts'
import type { ActiveConversation, SessionState } from './sessionState.ts'
import { useEventBus } from '@vueuse/core'
import { watch } from 'vue'
import { stopJobsWritingInto } from '#ui/core/background/jobs.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { copyRecord } from '#ui/core/json.ts'
import { logError, logNotice } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { flushAgentSessionCleanup, queueAgentSessionCleanup } from '#ui/data/conversations/agentSessionCleanup.ts'
import { deleteConversationTextChatSplits, saveConversationTextChatSplit, updateConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'
import { chosenExtras, SPLIT_CHOICES } from '#ui/data/schema/splitChoices.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { navigationRequests, pendingChatNavigation } from './chatNavigation.ts'
import { newChatSplit, rowOfSplit } from './chatSplit.ts'

/** Only changed entries are written: of the others the row may know more than the split on screen, such as the branch that is followed. */
function changedEntries<T extends object>(before: Partial<T> | null, after: T): Partial<T> {
  const isChanged = ([key, value]: [string, unknown]) => JSON.stringify(value) !== JSON.stringify(before?.[key as keyof T])
  return Object.fromEntries(Object.entries(after).filter(isChanged)) as Partial<T>
}

/** What was chosen for a split while its row was being written, such as its coding agent. */
export async function storeChosenMeanwhile(split: ChatSplit, row: SplitAttributes): Promise<void> {
  const chosen = changedEntries(row, copyRecord(rowOfSplit(split)))
  if (Object.keys(chosen).length > 0)
    await updateConversationTextChatSplit(split.id, chosen)
}

/** Stops replies that nobody would read any more. */
export const stopReplies = (splitIds: string[]): void => useEventBus(BUS_MESSAGES.FORCE_STOP_STREAMING).emit({ splitIds })

const tellFailure = (summary: string, { message }: Error): void => useAppToast().add({ severity: 'error', summary, detail: message, life: 5000 })

/** The splits of the open conversation: made, added, changed and removed. */
export function createSplits({ activeConversation, availableSplits, promptHolds, saving, kind, visibleSplits, findSplit, replaceSplits }: SessionState) {
  function makeSplit(attributes: SplitAttributes & { id?: string }, renderingProps: Partial<SplitRenderingProps>): ChatSplit {
    // A row without `syncState` follows its neighbours when it is opened again.
    const extras = renderingProps.isSyncOn === false ? { ...attributes.extras, syncState: false } : attributes.extras ?? null
    availableSplits.value.push(newChatSplit(activeConversation.value.id, { ...attributes, extras }, { isSyncOn: !kind.value?.isSyncOff, ...renderingProps }))
    const split = availableSplits.value.at(-1)!
    if (renderingProps.initialPrompt)
      promptHolds.set(split.id, renderingProps.initialPrompt)
    return split
  }

  /** What was chosen for the neighbour of a new split, which takes it over. What was switched off there stays off. */
  function attributesFromNeighbour(): SplitAttributes {
    const source = visibleSplits.value.find(({ renderingProps }) => renderingProps.isSyncOn) ?? visibleSplits.value.at(-1) ?? availableSplits.value[0]
    const choices = Object.fromEntries((['modelInfo', 'systemPrompt', ...SPLIT_CHOICES] as const).map(key => [key, source?.[key] ?? null]))
    return copyRecord({ ...choices, extras: chosenExtras(source?.extras) ?? null })
  }

  async function addNewSplit(
    { id = generateId(), initialAttrs, ...renderingProps }: { id?: string, initialAttrs?: SplitAttributes } & Partial<SplitRenderingProps> = {},
  ): Promise<ChatSplit> {
    const conversation = activeConversation.value
    const size = 100 / (visibleSplits.value.length + 1)
    visibleSplits.value.forEach(split => split.renderingProps.size = size)
    const attributes = { ...!kind.value?.isSyncOff && attributesFromNeighbour(), ...initialAttrs }
    const split = makeSplit({ ...attributes, id }, { size, ...renderingProps })
    await (saving.value = storeAdded(split, conversation))
    return split
  }

  async function storeAdded(split: ChatSplit, conversation: ActiveConversation): Promise<void> {
    // The conversation may just be on its way to the database, without this split.
    await saving.value
    if (conversation.isTransient || !findSplit(split.id)?.renderingProps.isTransient)
      return
    const row = copyRecord(rowOfSplit(split))
    const saved = await saveConversationTextChatSplit([row])
    if (saved.isErr)
      return logError('Failed to save chat splits', saved.error)
    Object.assign(split, { createdAt: saved.value[0]!.createdAt, renderingProps: { ...split.renderingProps, isTransient: false } })
    await storeChosenMeanwhile(split, row)
  }

  /** Changes a split in memory, and its row if there is one. */
  async function changeSplit(split: ChatSplit | undefined, changes: SplitAttributes): Promise<boolean> {
    if (!split) {
      logNotice('Failed to find split')
      return false
    }
    const stored = changes.extras ? { ...changes, extras: changedEntries(split.extras, changes.extras) } : changes
    Object.assign(split, changes)
    // The split's row may just be on its way to the database, without these changes.
    if (split.renderingProps.isTransient)
      await saving.value
    if (split.renderingProps.isTransient)
      return true
    const updated = await updateConversationTextChatSplit(split.id, stored)
    // A split that was deleted meanwhile needs no error.
    if (updated.isErr && findSplit(split.id))
      tellFailure(t('settings.saveError'), updated.error)
    return updated.isOk
  }

  const changeSplitExtras = (split: ChatSplit | undefined, extras: NonNullable<ChatSplit['extras']>) =>
    changeSplit(split, { extras: { ...copyRecord(split?.extras), ...extras } })

  const makeAllSplitsVisible = () =>
    Promise.all(availableSplits.value.filter(({ extras }) => extras?.isHidden).map(split => changeSplitExtras(split, { isHidden: false })))

  /** Shows a hidden split when the user jumps to one of its messages. */
  watch([navigationRequests, availableSplits], () => {
    const target = pendingChatNavigation()
    const split = target?.chatSplitId ? findSplit(target.chatSplitId) : undefined
    if (split?.extras?.isHidden)
      void changeSplitExtras(split, { isHidden: false })
  })

  /** Answers whether the split is gone. */
  async function removeSplit(id: string): Promise<boolean> {
    if (!useWorkspacesStore().activeWorkspace) {
      logError('No active workspace')
      return false
    }
    const split = findSplit(id)
    stopReplies([id])
    // The split's row may just be on its way to the database, and would bring the split back.
    await Promise.all([saving.value, stopJobsWritingInto(other => other === id)])
    const deleted = split && !split.renderingProps.isTransient ? await deleteConversationTextChatSplits([id]) : undefined
    if (deleted?.isErr) {
      tellFailure(t('chatSplitActions.deleteSplitError'), deleted.error)
      return false
    }
    await replaceSplits(availableSplits.value.filter(other => other.id !== id))
    if (split?.agentSessionId) {
      queueAgentSessionCleanup(split.agentSessionId)
      await flushAgentSessionCleanup()
    }
    if (availableSplits.value.length === 0)
      await addNewSplit()
    else if (visibleSplits.value.length === 0)
      await makeAllSplitsVisible()
    return true
  }

  return {
    makeSplit,
    addNewSplit,
    removeSplit,
    makeAllSplitsVisible,
    hideSplit: (id: string) => changeSplitExtras(findSplit(id), { isHidden: true }),
    setChatSplitAttributesByKey: <K extends keyof SplitAttributes>(id: string, key: K, value: SplitAttributes[K]) =>
      changeSplit(findSplit(id), { [key]: value ? copyRecord(value) : null }),
    updateBookmarkedStatusForSplit: (id: string, isBookmarked: boolean) => changeSplitExtras(findSplit(id), { isBookmarked }),
  }
}

/*
 * Writes a conversation that so far lives in memory to the database: first its project and its own
 * row, then a row for each split. Once these are stored, the objects in memory get their final ids
 * and lose their transient mark, and what was chosen during the writing is written afterwards. A
 * step that reports an error is logged and ends the save with `false`. The promise of the save is
 * also shared as `saving`, which other changes to splits wait for.
 */
import type { ChatSplit } from './chatSplit.ts'
import type { ActiveConversation, SessionState } from './sessionState.ts'
import { kindOfFlags } from '#ui/core/conversations/conversationKinds.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { copyRecord } from '#ui/core/json.ts'
import { logError } from '#ui/core/log/log.ts'
import { saveConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'
import { createNewConversationText } from '#ui/data/conversations/conversationTexts.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { ensureProject } from '#ui/data/projects/projectRows.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { rowOfSplit } from './chatSplit.ts'
import { storeChosenMeanwhile } from './splits.ts'

/** A conversation as it was when its first prompt was sent: another one may open before that can be stored. */
export interface OpenedConversation { conversation: ActiveConversation, splits: ChatSplit[] }

/** Stores a new conversation with its splits. */
export function createSaving({ activeConversation, availableSplits, saving }: SessionState, untilInherited: () => Promise<unknown>) {
  const projects = useConversationTextProjectsStore()

  async function save(titleHint: string | undefined, { conversation, splits: known }: OpenedConversation): Promise<boolean> {
    // Another conversation may open meanwhile, with splits of its own.
    const splits = [...conversation === activeConversation.value ? availableSplits.value : known]
    await untilInherited()
    // A blank id counts as none. The id is fixed here because the conversation, its split rows and
    // the objects in memory must all carry the same one.
    const id = conversation.id.trim() || generateId()
    if (!useWorkspacesStore().activeWorkspace?.slug) {
      logError('No active workspace')
      return false
    }
    const [project, saved] = await Promise.all([
      ensureProject(conversation.projectId),
      createNewConversationText({
        id,
        title: titleHint || t('conversation.newConversation'),
        projectId: conversation.projectId,
        chatSplitsOrder: splits.map(split => split.id),
        type: kindOfFlags(conversation)?.storedType ?? null,
        shadowPersonaSettings: conversation.shadowPersonaSettings ?? null,
        extras: copyRecord(conversation.extras) ?? null,
      }),
    ])
    if (project.isErr) {
      logError('Failed to save project', project.error)
      return false
    }
    if (saved.isErr) {
      logError('Failed to save conversation text', saved.error)
      return false
    }
    const { inheritedSystemPrompt } = await projects.collectInheritedOptions(conversation.projectId)
    // These copies record what is being written, so that the splits can be compared with them at
    // the end. A split without a system prompt of its own is stored with the inherited one.
    const rows = splits.map(split => ({
      ...copyRecord(rowOfSplit(split)),
      conversationId: id,
      systemPrompt: copyRecord(split.systemPrompt) ?? inheritedSystemPrompt,
    }))
    const savedSplits = await saveConversationTextChatSplit(rows)
    if (savedSplits.isErr) {
      logError('Failed to save chat splits', savedSplits.error)
      return false
    }
    await projects.insertConversationTextInProjectTree(saved.value)

    // Only now do the rows exist. With the mark gone, later changes to a split update its row
    // directly instead of waiting for `saving`.
    for (const split of splits) {
      split.conversationId = id
      split.renderingProps.isTransient = false
      const row = savedSplits.value.find(({ id }) => id === split.id)
      split.createdAt = row?.createdAt ?? split.createdAt
      // The next split takes over this prompt.
      split.systemPrompt ??= row?.systemPrompt ?? null
    }
    Object.assign(conversation, {
      id,
      title: saved.value.title,
      projectId: saved.value.projectId ?? conversation.projectId,
      isTransient: false,
      shadowPersonaSettings: conversation.shadowPersonaSettings ?? saved.value.shadowPersonaSettings,
      extras: conversation.extras ?? saved.value.extras,
    })
    // `rows` was mapped from `splits`, so the same index means the same split. If the model was
    // switched during the write, the row holds the old one and the split the new one, and just
    // that entry is updated. The loop above has to run first: a prompt still null there would
    // count as a change and overwrite the inherited one.
    await Promise.all(splits.map((split, index) => storeChosenMeanwhile(split, rows[index]!)))
    return true
  }

  return (
    { titleHint, opened = { conversation: activeConversation.value, splits: availableSplits.value } }: { titleHint?: string, opened?: OpenedConversation } = {},
  ): Promise<boolean> => {
    const saved = save(titleHint, opened)
    // Those who wait for `saving` only need to know that it has ended, so a rejection is swallowed
    // here. The caller still gets it through `saved`.
    saving.value = saved.catch(() => {})
    return saved
  }
}

import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { ForgeEditorAccess } from '../editor/forgeEditorAccess.ts'
import { useDebounceFn, useEventListener } from '@vueuse/core'
import { inject, onBeforeUnmount, ref, shallowRef, watch } from 'vue'
import { shareRun } from '#shared/shareRun.ts'
import { editDraftKey, editedContent } from '#ui/chat/send/editedContent.ts'
import { useSplit } from '#ui/chat/send/split.ts'
import { SPLIT_SERVICES } from '#ui/chat/split/splitServices.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logDebug } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { onBeforeQuit } from '#ui/core/page/onBeforeQuit.ts'
import { useDraft, writeDrafts } from '#ui/core/typing/drafts.ts'
import { updateConversationTextMessage } from '#ui/data/conversations/messages.ts'
import { readDocument, writeDocument } from './messageDocument.ts'

const TOAST_TIME = 3000
const DRAFT_DELAY = 400
const LONGEST_WAIT = 3000
/** Drafts beyond this do not outlive the page. */
const LONGEST_DRAFT = 900_000

/** A message as a document: what its editor begins with, what was changed, and the way back into the message. */
export function useForgeContentRendering(node: () => MessageNode, { isBranch = false } = {}) {
  const toast = useAppToast()
  const updateNode = inject(SPLIT_SERVICES.UPDATE_MESSAGE_NODE, undefined)
  const saveAssistantBranch = inject(SPLIT_SERVICES.SAVE_ASSISTANT_MESSAGE_AS_BRANCH, undefined)

  const editor = shallowRef<ForgeEditorAccess | null>(null)
  /** What is not saved yet, also after the page was left. */
  const draft = useDraft(() => editDraftKey(node().id, isBranch ? 'branch-forge' : 'forge'))
  const latestForgedHtml = shallowRef<string>()
  const isForgeContentDirty = ref(draft.value !== undefined)
  const isForgeContentBusy = ref(false)
  const isOpening = ref(false)

  /** While the user has unsaved changes, those of the message elsewhere are not shown. */
  const isHeld = () => isForgeContentDirty.value && latestForgedHtml.value !== undefined

  async function follow(): Promise<void> {
    if (isHeld())
      return
    const { forgeContent, content } = node()
    const show = (html: string, isWhole: boolean): void => {
      // A newer text of the message is being read already.
      if (node().forgeContent !== forgeContent || node().content !== content)
        return
      if (isWhole)
        isOpening.value = false
      if (isHeld())
        return
      latestForgedHtml.value = html
      isOpening.value = !isWhole
    }
    const onBeginning = (html: string) => latestForgedHtml.value === undefined && show(html, false)
    show(draft.value ?? forgeContent?.text ?? await readDocument(node(), undefined, onBeginning), true)
  }
  watch(() => [node().forgeContent, node().content], follow, { immediate: true })

  function keepDraft(): void {
    if (isForgeContentDirty.value && editor.value)
      draft.value = editor.value.getHTMLContent()
  }
  // Continuing a reply takes over the draft.
  watch(draft, text => text === undefined && (isForgeContentDirty.value = false), { flush: 'sync' })
  const keepDraftSoon = useDebounceFn(keepDraft, DRAFT_DELAY, { maxWait: LONGEST_WAIT })
  useEventListener(window, 'pagehide', () => {
    keepDraft()
    // The other drafts may have been stored before this one was kept.
    writeDrafts()
  })

  async function store(html: string): Promise<string | undefined> {
    const { id, content } = node()
    const text = await writeDocument(node(), html)
    const forgeContent = { text: html, type: 'forge' as const }
    if (!isBranch) {
      const changes = { content: editedContent(content, text), forgeContent }
      // Saves without the chat if the user has opened another conversation meanwhile.
      const saved = await updateNode?.(id, changes) ?? await updateConversationTextMessage(id, changes)
      return saved.isOk ? id : undefined
    }
    const branch = await saveAssistantBranch?.({ originalMessageId: id, editedContent: editedContent(content, text) })
    if (!branch?.isOk)
      return undefined
    await updateNode?.(branch.value.messageId, { forgeContent })
    return branch.value.messageId
  }

  async function save(): Promise<boolean> {
    if (!isForgeContentDirty.value || !editor.value) {
      logDebug('No changes to save')
      return true
    }
    const html = editor.value.getHTMLContent()
    // Saving a branch needs the message tree, even if the user opens another conversation at once.
    const release = isBranch ? useSplit(node().chatSplitId).sending.hold() : undefined
    try {
      if (!await store(html))
        throw new Error(t('forge.saveChanges.failure'))
    }
    catch (error) {
      keepDraft()
      toast.add({ severity: 'error', summary: t('forge.saveChanges.failure'), detail: error instanceof Error ? error.message : undefined, life: TOAST_TIME })
      return false
    }
    finally {
      release?.()
    }
    // What was typed during the save is still unsaved.
    if ((editor.value?.getHTMLContent() ?? draft.value ?? html) === html)
      forgetChanges()
    return true
  }

  function forgetChanges(): void {
    isForgeContentDirty.value = false
    draft.value = undefined
  }

  /** Only one save runs at a time: else a branch would be made twice. */
  const handleSaveChangesSilently = shareRun(save)

  async function handleSaveChangesAndToast(): Promise<boolean> {
    const isSaved = await handleSaveChangesSilently()
    if (isSaved)
      toast.add({ severity: 'success', summary: t('forge.saveChanges.success'), life: TOAST_TIME })
    return isSaved
  }

  const isTooLongForDraft = () => isForgeContentDirty.value && (editor.value?.getHTMLContent().length ?? 0) > LONGEST_DRAFT
  /** For searches, exports and copies. The draft stays: the user may be back before the message has the text. An emptied document is not stored, or the text would be gone for good. */
  async function storeDraft(): Promise<void> {
    if (!isForgeContentDirty.value || !editor.value || editor.value.isEmpty())
      return
    const html = editor.value.getHTMLContent()
    if (html !== node().forgeContent?.text)
      await store(html)
  }
  const forgetQuitting = onBeforeQuit(() => isTooLongForDraft() && !isBranch && handleSaveChangesSilently())
  onBeforeUnmount(() => {
    forgetQuitting()
    keepDraft()
    if (isTooLongForDraft() && !isBranch)
      void handleSaveChangesSilently()
  })

  return {
    editor,
    latestForgedHtml,
    isForgeContentDirty,
    isForgeContentBusy,
    isOpening,
    onChange(): void {
      isForgeContentDirty.value = true
      void keepDraftSoon()
    },
    keepDraft,
    storeDraft,
    forgetChanges,
    handleSaveChangesSilently,
    handleSaveChangesAndToast,
  }
}

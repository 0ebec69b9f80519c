/*
 * Runs the import of a conversation file as a background job and shows its course in three refs:
 * `progress` while it runs, then `error` or `result`. `start` does the work: it reads and copies
 * the file through `importConversationFile`, and enters the new conversation in the project tree
 * before it tells of success. `isWatched` is asked only once the outcome is known, so an import
 * begun in an open dialog may still end in a toast.
 */
import { ref, shallowRef } from 'vue'
import { useRouter } from 'vue-router'
import { runJob } from '#ui/core/background/jobs.ts'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { translateDesktopError } from '#ui/core/i18n/desktopErrors.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatSentences } from '#ui/core/i18n/languageFormats.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { importConversationFile } from '#ui/data/exchange/conversationImport.ts'
import { UnreadableConversation } from '#ui/data/exchange/readConversationFile.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useShellSidebar } from '#ui/kit/studio/useShellSidebar.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'

const text = (name: string, values?: Record<string, unknown>, count?: number) => t(`project.importConversation.${name}`, values, count)

function reasonOf(error: Error) {
  // Only an `UnreadableConversation` has a `reason` that serves as part of a message key. The
  // message of another error is translated and set into a general sentence.
  return error instanceof UnreadableConversation ? text(`unreadable.${error.reason}`) : text('failedBecause', { reason: translateDesktopError(error.message) })
}

/** Brings exported conversations into a project. When its dialog is closed, an import goes on, and a toast tells the result. */
export function useConversationImport(projectId: string, isWatched: () => boolean) {
  const router = useRouter()
  const toast = useAppToast()
  const { closeAfterNavigation } = useShellSidebar()
  /** What is being done, with its share in per cent as far as it is known. */
  const progress = shallowRef<{ text: string, percent?: number }>()
  const error = ref<string>()
  const result = shallowRef<{ id: string, title: string, summary: string, warning?: string }>()
  // Replaced on each start: an aborted controller stays aborted and would end the next import at
  // once.
  let stopping = new AbortController()

  async function open(id: string): Promise<void> {
    await router.push(conversationRoute({ cid: id }))
    closeAfterNavigation()
  }

  function fail(cause: Error): void {
    logError('Failed to parse conversation import file', cause)
    if (isWatched())
      error.value = reasonOf(cause)
    else
      toast.add({ severity: 'error', summary: text('errorMessage.detail'), detail: reasonOf(cause), life: 15_000 })
  }

  async function start(file: File): Promise<void> {
    // A set `progress` is also the lock. It is set before the first `await`, so a second call
    // during an import returns without effect.
    if (progress.value)
      return
    stopping = new AbortController()
    error.value = undefined
    progress.value = { text: text('reading') }
    const model = useLanguageModelsRegistryStore().activeModel
    const imported = await runJob({ name: text('job', { name: file.name }) }, ({ signal, report }) => importConversationFile(file, {
      projectId,
      modelInfo: model && { id: model.id, providerId: model.providerId },
      signal: AbortSignal.any([signal, stopping.signal]),
      // With 3 of 8 files done, `progress` gets 37.5 rounded to 38 per cent, and the job gets the
      // plain share 0.375.
      onProgress({ filesDone, files }) {
        progress.value = { text: text('copying', { done: filesDone, count: files }), percent: Math.round(filesDone / files * 100) }
        report({ progress: filesDone / files })
      },
    }))
    // Cleared before the outcome is looked at, so that `start` takes a file again after an error
    // or a stop as well.
    progress.value = undefined
    // A stopped import ends without a message, since `AbortError` is no failure to tell of.
    if (imported.isErr)
      return imported.error.name === 'AbortError' ? undefined : fail(imported.error)

    const { counts: { missingAttachments, ...counts }, hadVariables, ...conversation } = imported.value
    const { id, title } = conversation
    await useConversationTextProjectsStore().insertConversationTextInProjectTree(conversation)
    // Kinds with a count of zero are left out: 2 chats, 10 messages and no attachments give two
    // parts with one dot between them.
    const kinds = (['chats', 'messages', 'attachments'] as const).filter(kind => counts[kind] > 0)
    const summary = kinds.map(kind => text(`counts.${kind}`, {}, counts[kind])).join(' · ')
    const warning = formatSentences([missingAttachments > 0 && text('missingAttachments', {}, missingAttachments), hadVariables && text('plainVariables')])
    if (isWatched()) {
      result.value = { id, title, summary, warning }
    }
    else {
      toast.add({
        severity: warning ? 'warn' : 'success',
        summary: text('successMessage.detail'),
        detail: [title, warning].filter(Boolean).join('\n'),
        life: 10_000,
        action: { label: text('open'), run: () => void open(id) },
      })
    }
  }

  return { progress, error, result, start, stop: () => stopping.abort(), open }
}

/*
 * Asks the desktop process which folders agents left for the given conversations and, if there are
 * some, shows a toast with a button that reveals them. Outside the desktop app it does nothing.
 */
import { requestAgents } from '#ui/agent/agents/requestAgents.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { fileManagerActionLabel, revealPathInFileManager } from '#ui/core/fileManager.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/toast.ts'

/** What agents have written in conversations may be needed, so it stays when those are deleted. */
export async function tellAgentFiles(conversationIds: string[]): Promise<void> {
  if (!isRunningAsApp)
    return
  // Each request catches its own error, since one rejection would make `Promise.all` lose the
  // folders found for the others.
  const found = await Promise.all(conversationIds.map(conversationId => requestAgents('agents:findFiles', { conversationId }).catch((error): string[] => {
    logWarn('What agents have left in a conversation is not known', conversationId, error)
    return []
  })))
  // Conversations may share a folder; the set keeps it from being opened twice.
  const folders = [...new Set(found.flat())]
  if (folders.length === 0)
    return
  useAppToast().add({
    severity: 'success',
    summary: t('done'),
    detail: t('studio3.conversation.feedback.agentFilesKept'),
    life: 15_000,
    action: { label: fileManagerActionLabel(), run: () => folders.forEach(revealPathInFileManager) },
  })
}

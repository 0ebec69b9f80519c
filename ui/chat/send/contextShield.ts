import type { ContextShieldInfo } from '#ui/data/schema/selections.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import type { SplitSending } from './splitSending.ts'
import { runJob } from '#ui/core/background/jobs.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { modelForTask } from '../split/modelForTask.ts'
import { generateContextShieldSummary } from './contextShieldSummary.ts'
import { isAborted } from './reportSendError.ts'

export function reportMissingSummary(error: Error): false {
  logError('Failed to generate context shield summary', error)
  useAppToast().add({ severity: 'error', summary: t('conversation.contextShieldErrorMessage.summary'), detail: error.message, life: 5000 })
  return false
}

/** The shields of a split: what lies before one does not reach the model, or only as its summary. */
export function useContextShield(split: SplitSending) {
  const { chatSplitId, conversationId, tree } = split

  async function changeShield(node: MessageNode, given: Partial<ContextShieldInfo>): Promise<void> {
    // The note on what the old summary lacks does not hold for a new one.
    const changes = given.contextSummary === undefined ? given : { shortened: null, ...given }
    node.contextShieldInfo = { isEnabled: false, ...node.contextShieldInfo, ...changes }
    await tree.updateContextShieldPayload(node.id, changes as ContextShieldInfo)
  }

  /** Stop ends it, too: the split is held meanwhile. */
  async function summarize({ id }: MessageNode): Promise<boolean> {
    const node = tree.findNodeInTree(id)
    if (!node)
      return reportMissingSummary(new Error('Failed to find message node in tree'))
    const found = await modelForTask(chatSplitId, 'contextShieldSummaryGeneration', node)
    if (found.isErr)
      return reportMissingSummary(found.error)
    /** The tree may be built anew meanwhile. */
    const currentNode = () => tree.findNodeInTree(node.id) ?? node
    const currentSummary = () => currentNode().contextShieldInfo?.contextSummary
    const summaryBefore = currentSummary()
    function setSummarizing(isSummarizing: boolean): void {
      const target = currentNode()
      target.contextShieldInfo = { isEnabled: false, ...target.contextShieldInfo, isSummarizing }
    }
    const request = { modelInfo: found.value, lineageMessageNodes: tree.collectLineageMessageNodesInTree(node.id), targetShieldMessageId: node.id }
    const stopSignal = split.stopSignal()
    setSummarizing(true)
    try {
      const summary = await runJob({ name: t('contextShield.summarizing'), isQuiet: true }, ({ signal }) =>
        generateContextShieldSummary({ ...request, abortSignal: AbortSignal.any([signal, stopSignal]) }, { chatSplitId, conversationId }))
      // The user may have written a summary meanwhile.
      if (summary.isOk && currentSummary() !== summaryBefore)
        return Boolean(currentSummary())
      if (summary.isOk) {
        await changeShield(currentNode(), { contextSummary: summary.value.message, shortened: summary.value.shortened ?? null })
        return true
      }
      return isAborted(summary.error) ? false : reportMissingSummary(summary.error)
    }
    finally {
      setSummarizing(false)
    }
  }

  /** Shields what lies before the end of a message, on the user's behalf. Without the summary that it needs the shield is put back, and the answer is false. */
  async function shieldMessage(node: MessageNode, isSummarized: boolean): Promise<boolean> {
    // Holds the split, so that no prompt is sent until the shield is set.
    const release = split.hold()
    const wasEnabled = node.contextShieldInfo?.isEnabled === true
    try {
      await changeShield(node, { isEnabled: true })
      if (!isSummarized || await summarize(node))
        return true
      // A shield that was there before stays as it is now: the user may have disabled it meanwhile.
      if (!wasEnabled)
        await changeShield(tree.findNodeInTree(node.id) ?? node, { isEnabled: false })
      return false
    }
    finally {
      release()
    }
  }

  return { changeShield, shieldMessage }
}

import type { McpServerFailure } from '#shared/channels/tools.ts'
import type { LinkedTool } from './linkedTools.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useNotificationLogger } from '#ui/core/log/notificationLogger.ts'
import { useAppToast } from '#ui/core/toast.ts'

/** What was told already, by server, so that the same trouble is not told with every prompt. */
const told = new Map<string, string>()

/** Names the tools that this reply has to do without, and why. */
export function tellMissingTools(linked: readonly LinkedTool[], failures: readonly McpServerFailure[]): void {
  for (const { wireId } of linked) {
    if (!failures.some(({ toolId }) => toolId === wireId))
      told.delete(wireId)
  }
  const fresh = failures.filter(({ toolId, message, needsLogin }) => needsLogin || told.get(toolId) !== message)
  if (fresh.length === 0)
    return
  const reasons = fresh.map(({ toolId, message, needsLogin }) => {
    told.set(toolId, message)
    const name = linked.find(({ wireId }) => wireId === toolId)?.tool.name ?? toolId
    return `${name}: ${needsLogin ? t('toolbox.picker.needsLogin') : message}`
  })
  useAppToast().add({ severity: 'warn', summary: t('toolbox.picker.toolsMissing', {}, fresh.length), detail: reasons.join(' · '), life: 8000 })
  void useNotificationLogger().exposeWarn({ message: t('toolbox.picker.toolsMissing', {}, fresh.length), metadata: { reasons } })
}

/*
 * Holds a caller back while the workspace is locked, then loads the language models and readies
 * the providers before letting it go on. An unlocked workspace passes straight through.
 */
import { until } from '@vueuse/core'
import { untilAborted } from '#shared/untilAborted.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useWorkspaceLockStore } from '#ui/data/lock/workspaceLockStore.ts'
import { useLanguageModelsRegistryStore } from './languageModelsRegistryStore.ts'
import { guardWorkspace } from './workspaceGuard.ts'

/** To be awaited before asking a model: while the workspace is locked, its providers have no keys. */
export async function untilUnlocked(signal?: AbortSignal): Promise<void> {
  const lock = useWorkspaceLockStore()
  if (!lock.isWorkspaceLocked)
    return
  // Taken before the wait, so that the check after it compares with the workspace that was open
  // when the caller asked.
  const guard = guardWorkspace()
  const unlocked = until(() => lock.isWorkspaceLocked).toBe(false)
  await (signal ? untilAborted(unlocked, signal) : unlocked)
  if (guard && !guard.isCurrent())
    throw new Error(t('modelCall.otherWorkspace'))
  const registry = useLanguageModelsRegistryStore()
  await registry.loadLanguageModels(true)
  await registry.ensureInferenceProvidersReady()
}

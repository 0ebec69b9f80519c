import { useEventBus } from '@vueuse/core'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { useShortcutsStore } from '#ui/kit/shortcuts/shortcutsStore.ts'
import { useMLXModelsStore } from './mlxModelsStore.ts'
import { ensureMLXProviderIfMissing } from './mlxProvider.ts'
import { useMLXServiceStore } from './mlxServiceStore.ts'
import { useMLXSetupStore } from './mlxSetupStore.ts'

/** Called once per page: listens to the desktop process, and keeps the workspace's provider in step. */
export async function startMLX(): Promise<void> {
  const models = useMLXModelsStore()
  useShortcutsStore().canUseMLX = true
  useMLXSetupStore().listen()
  models.listen()
  useEventBus(BUS_MESSAGES.SYNC_ENCRYPTION_STATUS).on(() => void ensureMLXProviderIfMissing())
  await useMLXServiceStore().refresh()
  await Promise.all([ensureMLXProviderIfMissing(), models.takeUpBegun()])
}

import { useEventBus } from '@vueuse/core'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { onLanguageModelConfigSaved } from '#ui/models/records/languageModelConfigs.ts'
import { useLlamaCppModelsStore } from './llamaCppModelsStore.ts'
import { useLlamaCppServiceStore } from './llamaCppServiceStore.ts'
import { useLlamaCppSetupStore } from './llamaCppSetupStore.ts'
import { regenerateModelConfigs } from './regenerateModelConfigs.ts'
import { syncLlamaCppModelsWithDatabase } from './syncLlamaCppModels.ts'

/** Brings the open workspace and the server in step, since either may have changed without the other. */
async function checkWorkspace(): Promise<void> {
  const setup = useLlamaCppSetupStore()
  await syncLlamaCppModelsWithDatabase({ mayAdd: setup.isBegun })
  setup.isBegun &&= !useLlamaCppServiceStore().isInstalled
  await regenerateModelConfigs()
}

/** Called once per page: listens to the desktop process, and keeps workspace and server in step. */
export async function startLlamaCpp(): Promise<void> {
  const server = useLlamaCppServiceStore()
  const models = useLlamaCppModelsStore()
  useLlamaCppSetupStore().listen()
  models.listen()
  onLanguageModelConfigSaved(regenerateModelConfigs)
  useEventBus(BUS_MESSAGES.SYNC_ENCRYPTION_STATUS).on(() => void checkWorkspace())
  await server.ensureLlamaCppInfoLoaded()
  await Promise.all([server.untilSettled(), checkWorkspace().then(models.takeUpBegun)])
}

/*
 * Brings a model from disk into Local AI. The engine is first installed or started as needed, then
 * the workspace's provider is looked up, and the shared Ollama import does the rest. Failures on
 * the way to a ready engine come back as an error result, not as a throw.
 */
import type { ImportTeller, ModelImport } from '../localEngine.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { engineLooks } from '../engineLooks.ts'
import { importOllamaModel } from '../ollama/importOllamaModel.ts'
import { checkLocalAIModels } from './checkLocalAIModels.ts'
import { requireLocalAIProvider } from './localAIProvider.ts'
import { useLocalAIServiceStore } from './localAIServiceStore.ts'
import { useLocalAISetupStore } from './localAISetupStore.ts'

/** Installs the engine if it is missing, and starts it if it is stopped. */
async function ensureRunning(tell: ImportTeller): Promise<void> {
  const service = useLocalAIServiceStore()
  await Result.orThrow(service.refresh())
  const engine = engineLooks.localai.label
  if (!service.isInstalled) {
    tell({ step: t('modelHub.localModels.job.settingUp', { engine }) })
    await useLocalAISetupStore().installAndStart()
  }
  else if (!service.isRunning) {
    tell({ step: t('modelHub.localModels.job.starting', { engine }) })
    await Result.orThrow(service.performServiceAction('start'))
  }
  // Must come before the provider is required: this adds a missing provider to the workspace and
  // loads its models.
  await checkLocalAIModels()
}

/** Imports a GGUF file or a folder with safetensors, by links where that is possible. */
export async function importIntoLocalAI(path: string, isFolder: boolean, tell: ImportTeller, signal: AbortSignal): ReturnType<ModelImport> {
  const ready = await Result.from(async () => {
    await ensureRunning(tell)
    return requireLocalAIProvider()
  })
  // Takes the last part that is not empty, so a closing separator does no harm: "/models/foo/"
  // splits into "", "models", "foo", "" and gives "foo". Both kinds of slash count.
  const name = path.split(/[\\/]/).findLast(part => part)!
  return ready.isErr ? Result.err(ready.error) : importOllamaModel({ source: { name, isFolder, path }, provider: ready.value, isHere: true, tell, signal })
}

/*
 * Uploads and resets the logos of providers and models through the registry store. An upload
 * checks the file first and stops with a warning if it is refused. All four actions then pass
 * through `change`, which marks the id as busy, runs the save and tells the outcome. A picture is
 * saved as a data URL, and a reset saves null.
 */
import type { LanguageModelProvider, RegistryModel } from '../providers/languageModelProvider.ts'
import type { LogoProblem } from './readLogoFile.ts'
import { reactive } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { useLanguageModelsRegistryStore } from '../registry/languageModelsRegistryStore.ts'
import { checkLogoFile, readAsDataUrl } from './readLogoFile.ts'

const TEXTS = 'modelHub.languageModelsProviders.list.logo'
/**
 * Typed by `LogoProblem`, so a further problem does not compile until it has a text for both
 * kinds.
 */
const refusals: Record<'provider' | 'model', Record<LogoProblem, string>> = {
  provider: { imageOnly: `${TEXTS}.providerImageOnly`, tooLarge: `${TEXTS}.providerTooLarge` },
  model: { imageOnly: `${TEXTS}.modelImageOnly`, tooLarge: `${TEXTS}.modelTooLarge` },
}

/** Own pictures for providers and models. */
export function useProviderLogos() {
  const registry = useLanguageModelsRegistryStore()
  const toast = useAppToast()
  /** Ids of providers and models whose logo is being written. */
  const busy = reactive(new Set<string>())

  interface Change {
    id: string
    /**
     * May fail in two ways, by an error result or by a rejection; `change` handles both alike.
     */
    save: () => Promise<{ isOk: boolean, error?: Error }>
    done: string
    failed: string
    logged: string
    severity?: 'success' | 'info'
  }

  async function change({ id, save, done, failed, logged, severity = 'success' }: Change): Promise<void> {
    busy.add(id)
    try {
      const saved = await save()
      // Thrown into the `catch` below, so that it is logged and told like a file that could not be
      // read.
      if (!saved.isOk)
        throw saved.error
      toast.add({ severity, summary: t('done'), detail: t(done), life: 3000 })
    }
    catch (error) {
      logError(logged, error)
      tellError(t(failed))
    }
    finally {
      // Runs after a failure too, or the id would stay busy.
      busy.delete(id)
    }
  }

  function isRefused(file: File, kind: 'provider' | 'model'): boolean {
    // The type is checked before the size: a PDF of 2,000,000 bytes is told as `imageOnly`, a PNG
    // of that size as `tooLarge`. Exactly 1,000,000 bytes still pass.
    const problem = checkLogoFile(file)
    if (problem)
      toast.add({ severity: 'warn', summary: t('error'), detail: t(refusals[kind][problem]), life: 5000 })
    return problem !== undefined
  }

  async function uploadProviderLogo({ id, metadata }: LanguageModelProvider, file: File, isForProviderOnly: boolean): Promise<void> {
    if (isRefused(file, 'provider'))
      return
    // The registry's provider has more in its extras than its record.
    const extras = registry.savedLanguageModelsProviders.find(record => record.id === id)?.extras ?? metadata.extras
    await change({
      id,
      // The file is read within `save`, so the id is already busy and a read error reaches the
      // `catch` of `change`. `logoCascade` is the opposite of the parameter: a logo for the
      // provider only stores false. The other extras are handed over along with it.
      save: async () => registry.updateLanguageModelProvider(id, { logo: await readAsDataUrl(file), extras: { ...extras, logoCascade: !isForProviderOnly } }),
      done: `${TEXTS}.providerUpdated`,
      failed: `${TEXTS}.providerFailed`,
      logged: 'Failed to update provider logo',
    })
  }

  const resetProviderLogo = ({ id }: LanguageModelProvider) => change({
    id,
    save: () => registry.updateLanguageModelProvider(id, { logo: null }),
    done: `${TEXTS}.providerReset`,
    failed: `${TEXTS}.providerResetFailed`,
    logged: 'Failed to reset provider logo',
    severity: 'info',
  })

  async function uploadModelLogo({ id, providerId, providerSpecificId }: RegistryModel, file: File): Promise<void> {
    if (isRefused(file, 'model'))
      return
    // Busy models are kept by `providerSpecificId`, since two providers can offer the same model
    // id.
    await change({
      id: providerSpecificId,
      save: async () => registry.updateLanguageModelLogo(providerId, id, await readAsDataUrl(file)),
      done: `${TEXTS}.modelUpdated`,
      failed: `${TEXTS}.modelFailed`,
      logged: 'Failed to update model logo',
    })
  }

  const resetModelLogo = ({ id, providerId, providerSpecificId }: RegistryModel) => change({
    id: providerSpecificId,
    save: () => registry.updateLanguageModelLogo(providerId, id, null),
    done: `${TEXTS}.modelReset`,
    failed: `${TEXTS}.modelResetFailed`,
    logged: 'Failed to reset model logo',
    severity: 'info',
  })

  return { busy, uploadProviderLogo, resetProviderLogo, uploadModelLogo, resetModelLogo }
}

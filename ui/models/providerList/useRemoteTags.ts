/*
 * Deletes single models from Ollama-compatible servers through the local engines, after a
 * confirmation, and tells the outcome by a toast. The deletion does not repeat the check of
 * `canDeleteFrom`, so callers have to ask that first.
 */
import type { LanguageModelProvider, RegistryModel } from '../providers/languageModelProvider.ts'
import { reactive } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellDone, tellError } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { localEngines } from '../discovery/localEngines.ts'
import { isOllamaCompatibleProvider } from '../providers/providerKinds.ts'
import { displayNameOf } from '../selector/modelSections.ts'

const TEXTS = 'modelHub.languageModelsProviders.list'

/** Deletes models from the Ollama servers that have them. */
export function useRemoteTags() {
  const { confirmDelete } = useConfirmDialogs()
  /** Models that are being deleted. */
  const deleting = reactive(new Set<string>())

  const canDeleteFrom = ({ metadata: { providerId, extras } }: LanguageModelProvider): boolean =>
    localEngines() !== undefined && extras.readOnly !== true && isOllamaCompatibleProvider(providerId)

  async function deleteTag(provider: LanguageModelProvider, model: RegistryModel): Promise<void> {
    // A second confirmation for the same model is ignored while the first deletion still runs.
    if (deleting.has(model.providerSpecificId))
      return
    deleting.add(model.providerSpecificId)
    const names = { model: displayNameOf(model), provider: provider.name }
    // `unwrap` within `Result.from` brings error results and rejections into one form, so "in use"
    // from the server ends up in the toast either way. The `!` relies on `canDeleteFrom`, which
    // demands local engines.
    const deleted = await Result.from(async () => (await localEngines()!.uninstallModel(model.id, provider)).unwrap())
    deleting.delete(model.providerSpecificId)
    if (deleted.isErr)
      tellError(t(`${TEXTS}.deleteTagFailed`, { ...names, message: deleted.error.message }), 6000)
    else
      tellDone(t(`${TEXTS}.tagDeleted`, names))
  }

  const confirmDeleteTag = (provider: LanguageModelProvider, model: RegistryModel): Promise<void> => confirmDelete({
    header: t(`${TEXTS}.deleteTag`),
    message: t(`${TEXTS}.deleteTagMessage`, { model: displayNameOf(model), provider: provider.name }),
    onConfirm: () => deleteTag(provider, model),
  })

  return { deleting, canDeleteFrom, confirmDeleteTag }
}

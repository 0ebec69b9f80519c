/*
 * Holds the editable state of one installed model and writes back what differs from the last known
 * state. The chat template is read through the keeper as soon as the editor is made, while label
 * and purposes start from the model passed in. Computed flags compare `form` with `saved`, and
 * saving follows the same flags: the template goes to the keeper; label, purposes and picture go
 * to the registry of providers. Each part that is stored also moves into `saved`, or clears
 * `logo`, so a second attempt after a failure repeats only what is left.
 */
import type { InstalledModel } from '../../installedModel.ts'
import type { ModelKeeper } from '../../localEngine.ts'
import { computed, reactive, ref } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { checkLogoFile, readAsDataUrl } from '#ui/models/providerList/readLogoFile.ts'
import { recordOfPurposes } from '#ui/models/purposes/modelPurposes.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'

const LOGO_TEXTS = 'modelHub.languageModelsProviders.list.logo'
const REFUSED_LOGOS = { imageOnly: `${LOGO_TEXTS}.modelImageOnly`, tooLarge: `${LOGO_TEXTS}.modelTooLarge` }

/** What is changed of one installed model, and how it is saved. */
export function useLocalModelEditor(keeper: ModelKeeper, model: InstalledModel) {
  const registry = useLanguageModelsRegistryStore()

  const form = reactive({ label: model.label, purposes: model.purposes, chatTemplate: '' })
  /** The form as it was last opened or saved. */
  const saved = reactive({ ...form })
  /** A new picture; null takes the user's own away again. */
  const logo = ref<string | null>()
  const templateState = ref<'loading' | 'ready' | 'failed' | 'stopped'>('loading')
  const isSaving = ref(false)

  async function readTemplate(): Promise<void> {
    // A keeper without `readChatTemplate` gives an empty text and still ends as 'ready'.
    const read = await Result.from(async () => await keeper.readChatTemplate?.(model.id) ?? '')
    if (read.isOk) {
      // Both get the same text, so loading does not count as an unsaved change.
      form.chatTemplate = saved.chatTemplate = read.value
      templateState.value = 'ready'
      return
    }
    // A keeper with `start` but no `isRunning` counts as not running, so it ends as 'stopped' and
    // nothing is logged.
    templateState.value = keeper.start && !keeper.isRunning?.() ? 'stopped' : 'failed'
    if (templateState.value === 'failed')
      logError('Could not read model chat template', read.error)
  }
  void readTemplate()

  async function startEngine(): Promise<void> {
    templateState.value = 'loading'
    const started = await keeper.start!()
    if (started.isErr)
      tellError(started.error.message)
    // Read even after a failed start: otherwise the state would stay 'loading'.
    await readTemplate()
  }

  const isLabelChanged = computed(() => form.label.trim() !== saved.label)
  // Sorted copies are compared, so b, a against a, b is no change. The form and `saved` can hold
  // the same array, so a change must put a new array into the form.
  const arePurposesChanged = computed(() => [...form.purposes].sort().join() !== [...saved.purposes].sort().join())
  const isTemplateChanged = computed(() => form.chatTemplate !== saved.chatTemplate)
  const hasUnsavedChanges = computed(() => isLabelChanged.value || arePurposesChanged.value || isTemplateChanged.value || logo.value !== undefined)

  async function pickLogo(file: File): Promise<void> {
    const problem = checkLogoFile(file)
    if (problem)
      return useAppToast().add({ severity: 'warn', summary: t('error'), detail: t(REFUSED_LOGOS[problem]), life: 5000 })
    const read = await Result.from(() => readAsDataUrl(file))
    if (read.isOk)
      return void (logo.value = read.value)
    logError('Failed to update model logo', read.error)
    tellError(t(`${LOGO_TEXTS}.modelFailed`))
  }

  /** Only what is new is written over the entry: it may have changed since the editor was opened. */
  async function saveEntry(providerId: string): Promise<void> {
    const known = registry.savedLanguageModelsProviders.find(({ id }) => id === providerId)?.models ?? []
    const entry = {
      ...known.find(({ id }) => id === model.id) ?? model.entry,
      ...isLabelChanged.value && { label: form.label.trim() },
      ...arePurposesChanged.value && { purpose: recordOfPurposes(form.purposes) },
    }
    // The registry gets the whole list, so the other models are passed along, and a model that has
    // no entry yet is added at the end.
    const next = known.some(({ id }) => id === model.id) ? known.map(other => other.id === model.id ? entry : other) : [...known, entry]
    await Result.orThrow(registry.updateLanguageModelProvider(providerId, { models: next }, {}))
    Object.assign(saved, { label: form.label.trim(), purposes: form.purposes })
    // The engine is told which models make embeddings.
    void keeper.checkModels?.()
  }

  /** What was saved before a failure stays saved; the rest stays in the form. */
  async function save(): Promise<boolean> {
    isSaving.value = true
    const done = await Result.from(async () => {
      if (isTemplateChanged.value) {
        // Kept aside, since the form may be edited during the write; `saved` must hold what was
        // written.
        const text = form.chatTemplate
        await keeper.writeChatTemplate?.(model.id, text)
        saved.chatTemplate = text
      }
      if (model.providerId && (isLabelChanged.value || arePurposesChanged.value))
        await saveEntry(model.providerId)
      if (model.providerId && logo.value !== undefined) {
        await Result.orThrow(registry.updateLanguageModelLogo(model.providerId, model.id, logo.value))
        logo.value = undefined
      }
    })
    isSaving.value = false
    if (done.isErr) {
      logError('Failed to save model changes', done.error)
      tellError(t('labelled', { label: t('modelHub.localModels.modelDetail.saveFailed'), value: done.error.message }))
    }
    return done.isOk
  }

  return {
    form,
    logo,
    templateState,
    isSaving,
    hasUnsavedChanges,
    startEngine,
    pickLogo,
    // Null asks for removal, which makes sense only where the user's own picture is stored;
    // otherwise a picture just picked is dropped.
    resetLogo: () => logo.value = model.hasOwnLogo ? null : undefined,
    save,
  }
}

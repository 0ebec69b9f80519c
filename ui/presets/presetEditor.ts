/*
 * Holds the form of one preset, new or existing, and keeps it in step with three things: the
 * stored preset, a draft of what was not saved, and the choices that the composer's pickers make
 * for each split. `load` has to run first, since nothing counts as changed and no draft is written
 * before it. From then on edits replace the list of templates, and watchers carry them to the
 * pickers and into the draft. `save` and `leave` rely on each other when the form closes during a
 * save.
 */
import type { DynamicAttachmentSelection } from '#ui/data/schema/selections.ts'
import type { SplitPresetRow, SplitPresetTemplate } from '#ui/data/schema/splitPresets.ts'
import type { NamedParts } from '#ui/data/splitPresets/missingParts.ts'
import type { IdentifiedTemplate } from '#ui/data/splitPresets/presetTemplates.ts'
import { computed, getCurrentScope, nextTick, ref, shallowRef, watch } from 'vue'
import { z } from 'zod'
import { cleanupSplitState } from '#ui/chat/session/splitState.ts'
import { defineScopedStore } from '#ui/chat/split/scopedStore.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { currentChoice } from '#ui/context/selector/choosing.ts'
import { useDynamicSelection } from '#ui/context/selector/dynamicSelection.ts'
import { useSplitAttachmentsStore } from '#ui/context/store/splitAttachmentsStore.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { copyRecord, isSameContent, tryParseJson } from '#ui/core/json.ts'
import { tellDone, tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'
import { hasDynamicSelection, normalizeDynamicSelection } from '#ui/data/projects/dynamicSelection.ts'
import { SPLIT_CHOICES } from '#ui/data/schema/splitChoices.ts'
import { findMissingParts, withoutParts } from '#ui/data/splitPresets/missingParts.ts'
import { cloneSplitPresetTemplate, normalizeSplitPresetTemplates, removeSplitPresetTemplate } from '#ui/data/splitPresets/presetTemplates.ts'
import { splitPresetRecord } from '#ui/data/splitPresets/splitPresets.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { alignSharedValues, changeTemplate } from './sharedValues.ts'
import { useSplitPresetsStore } from './splitPresetsStore.ts'
import { templateField, toStoredTemplate } from './splitTemplates.ts'

interface Content { name: string, templates: readonly IdentifiedTemplate[] }

const FORM = 'split-preset:'
const NEW = `${FORM}new`
/**
 * Gives `split-preset:new` without an id and `split-preset:abc` for the preset `abc`. The editor
 * gets its preset id back by cutting off the prefix.
 */
export const formIdOf = (presetId?: string): string => presetId ? `${FORM}${presetId}` : NEW

/** The library is open, so that files are chosen there for a split of this form, or of any preset. */
export const isChoosingForPreset = (formId = FORM): boolean => currentChoice.value?.ownerId.startsWith(formId) === true

const content = z.object({ name: z.string(), templates: splitPresetRecord.shape.templates })
/** `before`: what was stored when the draft was typed. */
const keptContent = content.extend({ before: content.optional() })

/** What was typed and not saved, over what the preset is by now, split by split. */
function mergeContent(stored: Content, typed: Content, before: Content): Content {
  const find = ({ templates }: Content, id: string) => templates.find(template => template.id === id)
  // A split that was added in the draft has no counterpart in `before`, so it counts as typed and
  // is kept.
  const isTyped = (template: IdentifiedTemplate) => !isSameContent(template, find(before, template.id))
  // Say `before` has splits A and B, the draft changed A, and the stored preset has since changed
  // B and gained C. The result is the typed A, the stored B, then C. An untouched split that was
  // deleted from the store disappears, and one that was removed in the draft does not come back.
  return {
    name: typed.name === before.name ? stored.name : typed.name,
    templates: [
      ...typed.templates.flatMap(template => isTyped(template) ? template : find(stored, template.id) ?? []),
      ...stored.templates.filter(({ id }) => !find(before, id) && !find(typed, id)),
    ],
  }
}

function withSelection(extras: SplitPresetTemplate['extras'], selection: DynamicAttachmentSelection): SplitPresetTemplate['extras'] {
  // Both fields are taken out first, so that they are either set together or both absent. An empty
  // selection must not leave the override behind.
  const { attachmentsStudioDynamicSelection, attachmentsStudioDynamicSelectionOverridesProject, ...others } = extras ?? {}
  return hasDynamicSelection(selection)
    ? { ...others, attachmentsStudioDynamicSelection: { ...copyRecord(selection) }, attachmentsStudioDynamicSelectionOverridesProject: true }
    : others
}

/** A preset while it is edited. What was not saved is there again when it opens the next time. */
export const usePresetEditor = defineScopedStore((formId) => {
  const store = useSplitPresetsStore()
  const registry = useLanguageModelsRegistryStore()
  // Watchers are added later, also after an await, when no scope is active. Running them in this
  // one makes them end with the editor.
  const scope = getCurrentScope()!

  const presetId = formId === NEW ? undefined : formId.slice(FORM.length)
  const preset = computed(() => store.findSplitPreset(presetId))
  const name = ref('')
  const templates = shallowRef<readonly IdentifiedTemplate[]>([])
  const stored = shallowRef<Content>({ name: '', templates: [] })
  const missing = shallowRef<NamedParts>({})
  /** One split at a time shows its fields. */
  const openId = ref<string>()
  const isLoaded = ref(false)
  const isSaving = ref(false)
  const isShown = ref(false)

  // Both sides of the comparison go through here, so a space after the name does not count as a
  // change.
  const toContent = (content: Content): Content => ({ name: content.name.trim(), templates: content.templates.map(toStoredTemplate) })
  const current = computed(() => toContent({ name: name.value, templates: templates.value }))
  const isDirty = computed(() => isLoaded.value && !isSameContent(current.value, toContent(stored.value)))
  // A name that the preset already has is accepted, even if another preset bears it too.
  const isDuplicate = computed(() =>
    current.value.name !== preset.value?.name && store.splitPresets.some(other => other.id !== presetId && other.name === current.value.name),
  )
  const canSave = computed(() => (isDirty.value || !presetId) && current.value.name !== '' && !isDuplicate.value && templates.value.length > 0)

  const unsaved = useDraft(() => `splitPreset:${presetId ?? 'new'}`)
  // The draft is dropped as soon as the form equals what is stored. Until the form is loaded
  // nothing is written, or the empty form would wipe out the draft before `load` has read it.
  watch(
    [isDirty, current],
    () => isLoaded.value && (unsaved.value = isDirty.value ? JSON.stringify({ ...current.value, before: toContent(stored.value) }) : undefined),
  )

  /** Under this id the composer's pickers choose for a template. */
  const choicesIdOf = (templateId: string) => `${formId}:${templateId}`
  const find = (id: string) => templates.value.find(template => template.id === id)
  const change = (id: string, changes: Partial<SplitPresetTemplate>) => void (templates.value = changeTemplate(templates.value, id, changes))

  // Ids stay in here when their template is removed, so that `leave` can clean up their state as
  // well.
  const chosenFor = new Set<string>()
  // Ties a template to its pickers in both directions, once for each id. Each direction first
  // compares the values, which keeps the two from setting each other off endlessly.
  function followChoices(id: string): void {
    if (chosenFor.has(id))
      return
    chosenFor.add(id)
    const choices = useSplitChoices(choicesIdOf(id))
    // Null and undefined count as the same, since a template may lack a field that the picker
    // holds as null.
    const isSame = (a: unknown, b: unknown) => JSON.stringify(a ?? null) === JSON.stringify(b ?? null)
    scope.run(() => SPLIT_CHOICES.forEach((choice) => {
      const field = templateField(choice)
      // From the template to the picker. Running at once fills the pickers when a template first
      // appears, and the copy keeps them from changing the template's own object.
      watch(() => find(id)?.[field], value => isSame(value, choices.chosen[choice]) || void choices.load(choice, copyRecord(value) as never), {
        immediate: true,
        flush: 'sync',
      })
      // From the picker to the template, unless the template has been removed meanwhile. A persona
      // of null is recorded as the choice of nobody, which a missing persona is not.
      watch(
        () => choices.chosen[choice],
        value =>
          !find(id) || isSame(value, find(id)![field])
          || change(id, { [field]: copyRecord(value), ...choice === 'userPersonaInfo' && { isUserNobody: value === null } }),
        { flush: 'sync' },
      )
    }))
    const dynamic = useDynamicSelection(choicesIdOf(id))
    const storedSelection = () => normalizeDynamicSelection(find(id)?.extras?.attachmentsStudioDynamicSelection)
    scope.run(() => {
      // The dynamic selection is tied in the same way, but it lies inside `extras` and is
      // normalized before it is compared.
      watch(storedSelection, selection => isSame(selection, dynamic.selection) || void dynamic.choose(selection), { immediate: true, flush: 'sync' })
      watch(() => dynamic.selection, (selection) => {
        if (find(id) && !isSame(selection, storedSelection()))
          change(id, { extras: withSelection(find(id)!.extras, selection) })
      }, { flush: 'sync' })
    })
  }
  // Also follows the templates that are not opened, so that deleted items are removed from them.
  watch(templates, list => list.forEach(({ id }) => followChoices(id)), { flush: 'sync' })

  function show(content: Content): void {
    name.value = content.name
    templates.value = alignSharedValues(content.templates)
    // The open split stays open if it is still in the list, else the first one opens. The
    // templates must be set before, because `find` searches them.
    openId.value = find(openId.value ?? '')?.id ?? templates.value[0]?.id
  }

  // Without an active model the split begins with none, and `save` refuses it until one is chosen.
  async function newTemplate(): Promise<IdentifiedTemplate> {
    await registry.loadActiveModel()
    const model = registry.activeModel
    return { id: generateId(), sourceSplitId: generateId(), modelInfo: model ? { id: model.id, providerId: model.providerId } : null, syncState: true }
  }

  async function load(): Promise<void> {
    await store.ensureLoaded()
    const first = presetId ? undefined : await newTemplate()
    // Two calls may have waited side by side. The later one must not overwrite a form that is
    // already in use.
    if (isLoaded.value)
      return
    // The first split of a new preset belongs to the stored state, so an untouched form is not
    // taken for a changed one.
    stored.value = preset.value
      ? { name: preset.value.name, templates: alignSharedValues(normalizeSplitPresetTemplates(preset.value.templates)) }
      : { name: '', templates: first ? [first] : [] }
    // A draft that is absent or cannot be parsed gives undefined, and the form then shows what is
    // stored.
    const { data: kept } = keptContent.safeParse(tryParseJson(unsaved.value))
    const read = ({ name, templates }: z.infer<typeof content>) => ({ name, templates: normalizeSplitPresetTemplates(templates) })
    const typed = kept && read(kept)
    const before = kept?.before && read(kept.before)
    // Splits of a new preset, and of very old ones, get their ids anew each time.
    const isComparable = before?.templates.some(({ id }) => stored.value.templates.some(template => template.id === id))
    // The name can be typed while the model of a new preset is still looked for.
    const typedName = name.value
    // Merging needs a `before` that shares at least one split id with the stored preset. Otherwise
    // the draft is taken as a whole.
    show(typed && before && isComparable ? mergeContent(toContent(stored.value), typed, before) : typed ?? stored.value)
    name.value = typedName || name.value
    // Set after the form is filled, as from here on the draft follows the form. The search for
    // missing items can finish later.
    isLoaded.value = true
    missing.value = await findMissingParts(templates.value)
  }

  function add(template: IdentifiedTemplate): void {
    templates.value = [...templates.value, template]
    openId.value = template.id
  }

  const untilArrived = () => Promise.all([...chosenFor].map(id => useSplitAttachmentsStore(choicesIdOf(id)).attachmentsStore.untilArrived()))

  /** Ends the editor after its form has closed, unless it is still needed. */
  async function leave(): Promise<void> {
    // Marks the form as closed before waiting. If it is opened again meanwhile, the check below
    // sees that and leaves the state alone.
    isShown.value = false
    await untilArrived()
    // Waits until the draft has what was typed or saved last.
    await nextTick()
    if (!(isShown.value || isSaving.value || isChoosingForPreset(formId)))
      [...[...chosenFor].map(choicesIdOf), formId].forEach(chatSplitId => cleanupSplitState({ chatSplitId }))
  }

  /** Saves the preset as it is now: the user may type on meanwhile. */
  async function save(): Promise<SplitPresetRow | undefined> {
    if (!canSave.value || isSaving.value)
      return undefined
    // A split without a model cannot be saved, so it is opened for the user to complete.
    const incomplete = templates.value.find(({ modelInfo }) => !modelInfo)
    if (incomplete) {
      openId.value = incomplete.id
      useAppToast().add({
        severity: 'error',
        summary: t('splitPreset.invalidTemplatesMessage.summary'),
        detail: t('splitPreset.invalidTemplatesMessage.detail'),
        life: 5000,
      })
      return undefined
    }
    isSaving.value = true
    // Attachments still on their way have to be in the templates before the copy is taken.
    // `isSaving` is set already, so a second call is turned away and a closing form keeps its
    // state.
    await untilArrived()
    const saving = copyRecord(current.value)
    const record = { name: saving.name, type: preset.value?.type, templates: [...saving.templates] }
    const saved = presetId ? await store.updateSplitPreset(presetId, record) : await store.saveSplitPreset(record)
    isSaving.value = false
    // If the form was closed during the save, `leave` cleaned up nothing because of `isSaving`, so
    // it is called again. It waits at least one tick before it cleans up, by which time the lines
    // below have settled the draft.
    if (!isShown.value)
      void leave()
    const outcome = `splitPreset.${presetId ? 'update' : 'save'}`
    if (saved.isErr) {
      tellError(t(`${outcome}.errorMessage.detail`))
      return undefined
    }
    tellDone(t(`${outcome}.successMessage.detail`), 5000)
    // The saved copy becomes the new basis, not the form as it is now. What was typed during the
    // save therefore still counts as unsaved.
    stored.value = saving
    if (!presetId) {
      // The new preset's own form goes on with what was typed while saving.
      if (isDirty.value)
        useDraft(() => `splitPreset:${saved.value.id}`).value = JSON.stringify(current.value)
      // The next `load` then starts over with a fresh split. It also keeps the watcher from
      // writing the draft of the new preset again.
      isLoaded.value = false
      // Else the next new preset would begin with this name.
      name.value = ''
      unsaved.value = undefined
    }
    return saved.value
  }

  return {
    preset,
    name,
    templates,
    missing,
    openId,
    isLoaded,
    isSaving,
    isShown,
    isDirty,
    isDuplicate,
    canSave,
    choicesIdOf,
    load,
    change,
    open: (id: string) => void (openId.value = id),
    /** Lets a split share values with the others, or stops that. */
    share(id: string, changes: Pick<SplitPresetTemplate, 'syncState' | 'syncEntities'>): void {
      templates.value = alignSharedValues(templates.value.map(template => template.id === id ? { ...template, ...changes } : template), id)
    },
    reorder: (ordered: IdentifiedTemplate[]) => void (templates.value = ordered),
    addTemplate: async () => add(await newTemplate()),
    cloneTemplate: (template: IdentifiedTemplate) => add(cloneSplitPresetTemplate(template)),
    // Removing the open split leaves none open, while removing another one does not affect which
    // is open.
    removeTemplate(id: string): void {
      templates.value = removeSplitPresetTemplate({ templates: templates.value, id })
      openId.value = find(openId.value ?? '')?.id
    },
    // Changes the form alone; the stored preset keeps the missing items until it is saved.
    removeMissing: () => void (templates.value = templates.value.map(template => withoutParts(template, missing.value))),
    // Once the form equals the stored state again, the watcher drops the draft too.
    discard: () => show(stored.value),
    save,
    leave,
  }
})

export type PresetEditor = ReturnType<typeof usePresetEditor>

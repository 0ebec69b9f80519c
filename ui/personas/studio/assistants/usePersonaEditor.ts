import type { PersonaContent } from '#ui/data/personas/personaVersions.ts'
import type { PersonaRow, PersonaVersionRow } from '#ui/data/schema/schema.ts'
import type { PersonaDraft } from './personaDraft.ts'
import { computed, nextTick, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { z } from 'zod'
import { cleanupSplitState } from '#ui/chat/session/splitState.ts'
import { defineScopedStore } from '#ui/chat/split/scopedStore.ts'
import { isChoosingFor } from '#ui/context/selector/choosing.ts'
import { useSplitAttachmentsStore } from '#ui/context/store/splitAttachmentsStore.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { copyRecord, isSameContent, tryParseJson } from '#ui/core/json.ts'
import { logError } from '#ui/core/log/log.ts'
import { tellDone, tellError } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'
import { contentOf, createPersonaVersion, deletePersonaVersion, listPersonaVersions, setActivePersonaVersion, updatePersonaVersionContent } from '#ui/data/personas/personaVersions.ts'
import { fetchPersonaTagNames, setPersonaTags } from '#ui/data/tags/tags.ts'
import { invalidateTagFilters } from '#ui/kit/search/tagSource.ts'
import { usePersonasStore } from '../../library/personasStore.ts'
import { emptyPersona, toDraft } from './personaDraft.ts'
import { usePickedContext } from './pickedContext.ts'

const FORM = 'persona-form:'
const NEW = `${FORM}new`
export const formIdOf = (personaId?: string): string => personaId ? `${FORM}${personaId}` : NEW
/** Element id of the field with the system prompt. */
export const promptFieldIdOf = (formId: string): string => `${formId}-prompt`

const keptDraft = z.object({
  versionId: z.string().optional(),
  draft: z.looseObject({ name: z.string(), systemPrompt: z.looseObject({ text: z.string() }), tags: z.array(z.string()) }),
})

/**
 * A persona while it is edited: the content of one of its versions, and how it is saved. Unsaved changes are
 * still there when the user leaves the page and returns.
 */
export const usePersonaEditor = defineScopedStore((formId) => {
  const store = usePersonasStore()
  const { attachmentsStore } = useSplitAttachmentsStore(formId)

  const id = formId === NEW ? undefined : formId.slice(FORM.length)
  const persona = computed(() => store.personas.find(persona => persona.id === id))
  const versions = shallowRef<readonly PersonaVersionRow[]>([])
  const version = shallowRef<PersonaVersionRow>()
  const draft = ref<PersonaDraft>(emptyPersona())
  const stored = shallowRef<PersonaDraft>(emptyPersona())
  const isLoaded = ref(false)
  const hasFailed = ref(false)
  const isSaving = ref(false)
  const isShown = ref(false)
  /** A new persona has been saved under this id, and has a page of its own. */
  const createdId = ref<string>()
  const isGone = computed(() => isLoaded.value && id !== undefined && !persona.value)
  const isDirty = computed(() => isLoaded.value && !isGone.value && !isSameContent(draft.value, stored.value))

  /** Puts a content into the form and its pickers. */
  const write = usePickedContext(formId, draft)

  const unsaved = useDraft(() => `persona:${id ?? 'new'}`)
  watch([isDirty, draft, version], () => {
    if (isLoaded.value && !createdId.value)
      unsaved.value = isDirty.value ? JSON.stringify({ versionId: version.value?.id, draft: draft.value }) : undefined
  }, { deep: true })
  onScopeDispose(onDeleted('persona', ids => id && ids.includes(id) && (unsaved.value = undefined)))

  /** The version in which the persona answers. */
  const inForce = (): PersonaVersionRow | undefined => versions.value.find(({ id }) => id === persona.value?.activeVersionId) ?? versions.value[0]

  /** Drops what was not saved. Name and tags belong to the persona, whatever version is open. */
  function showVersion(shown: PersonaVersionRow | undefined): void {
    const content = shown ?? persona.value
    if (!content)
      return
    version.value = shown
    stored.value = toDraft({ ...content, name: persona.value?.name ?? content.name }, stored.value.tags)
    write(stored.value)
  }

  function restoreUnsaved(): void {
    const { data: kept } = keptDraft.safeParse(tryParseJson(unsaved.value))
    if (!kept)
      return
    const typedFor = versions.value.find(({ id }) => id === kept.versionId)
    if (typedFor)
      showVersion(typedFor)
    write({ ...emptyPersona(), ...kept.draft } as PersonaDraft)
  }

  async function load(): Promise<void> {
    if (isLoaded.value)
      return
    hasFailed.value = !await store.loadPersonas()
    if (id && !hasFailed.value) {
      const [rows, tags] = await Promise.all([listPersonaVersions(id), fetchPersonaTagNames()])
      hasFailed.value = rows.isErr || tags.isErr
      if (rows.isOk && tags.isOk) {
        versions.value = rows.value
        stored.value = { ...emptyPersona(), tags: tags.value.get(id) ?? [] }
        showVersion(inForce())
      }
    }
    // Another page may have loaded the persona meanwhile.
    if (hasFailed.value || isLoaded.value)
      return
    restoreUnsaved()
    isLoaded.value = true
  }

  /** Ends the editor after its page has closed, unless it is still needed. */
  async function leave(): Promise<void> {
    isShown.value = false
    await attachmentsStore.untilArrived()
    // Waits until the draft has what was typed or saved last.
    await nextTick()
    if (createdId.value || !(isShown.value || isSaving.value || isDirty.value || isChoosingFor(formId)))
      cleanupSplitState({ chatSplitId: formId })
  }

  async function whileSaving<T>(work: () => Promise<T>): Promise<T | undefined> {
    if (isSaving.value || isGone.value)
      return undefined
    isSaving.value = true
    try {
      // Waits for files that are still being read, to save them too.
      await attachmentsStore.untilArrived()
      return await work()
    }
    finally {
      isSaving.value = false
      if (!isShown.value)
        void leave()
    }
  }

  /** Stores the tags and tells the outcome. Tags that could not be stored still count as changed. */
  async function keepSaved(personaId: string, { tags, ...content }: PersonaDraft, done: string): Promise<void> {
    const saved = await setPersonaTags(personaId, tags)
    stored.value = { ...content, tags: saved.isOk ? tags : stored.value.tags }
    if (saved.isOk) {
      invalidateTagFilters()
      return tellDone(done)
    }
    logError('Failed to save the tags of a persona', saved.error)
    tellError(t('personaStudio.editor.tagError'))
  }

  const keepVersion = (row: PersonaVersionRow): void => {
    versions.value = versions.value.some(({ id }) => id === row.id) ? versions.value.map(known => known.id === row.id ? row : known) : [row, ...versions.value]
    version.value = row
  }

  /** Saves the draft as it is now: the user may type on meanwhile. Answers the persona's id. */
  const save = (folderId?: string): Promise<string | undefined> => whileSaving(async () => {
    const { tags, ...content } = copyRecord(draft.value)
    const saved = await Result.from(async () => {
      // Chats use a persona with the content of a version: the one that is open gets it.
      const writeVersion = async (versionId?: string | null) =>
        versionId ? (await updatePersonaVersionContent(versionId, { ...content, name: content.name.trim() }, tags)).unwrap() : undefined
      if (!id) {
        const row = (await store.savePersona({ ...content, folderId })).unwrap()
        return { row, written: await writeVersion(row.activeVersionId) }
      }
      // Written before the persona itself, because open chats read its version as soon as it changes.
      const written = await writeVersion(version.value?.id ?? inForce()?.id)
      return { written, row: (await store.updatePersona(id, content)).unwrap() }
    })
    if (saved.isErr) {
      tellError(t('personaStudio.editor.saveError'))
      return undefined
    }
    const { row, written } = saved.value
    await keepSaved(row.id, { ...content, tags }, t('personaStudio.editor.saved'))
    if (written)
      keepVersion(written)
    if (!id) {
      createdId.value = row.id
      // The new persona's own page goes on with what was typed while saving.
      if (isDirty.value)
        useDraft(() => `persona:${row.id}`).value = JSON.stringify({ draft: draft.value })
      unsaved.value = undefined
    }
    return row.id
  })

  /** Makes a version of the draft, or of `tried`, from the sandbox. Then unsaved changes of the draft stay, unless `tried` has them, too. */
  const saveAsVersion = (changelog: string, tried?: { content: PersonaContent, hasChanges: boolean }): Promise<boolean | undefined> => whileSaving(async () => {
    const { tags, ...written } = copyRecord(draft.value)
    const content = tried ? contentOf(copyRecord(tried.content)) : written
    const created = await createPersonaVersion({ ...persona.value!, ...content } as PersonaRow, changelog.trim() || null, tags)
    if (created.isErr) {
      tellError(t('personaStudio.versions.saveError'))
      return false
    }
    await store.updatePersona(id!, content)
    const done = t('personaStudio.versions.savedAs', { version: created.value.versionNumber })
    if (tried && !tried.hasChanges && isDirty.value) {
      versions.value = [created.value, ...versions.value]
      tellDone(done)
    }
    else {
      await keepSaved(id!, { ...content, tags }, done)
      keepVersion(created.value)
      if (tried)
        write({ ...stored.value, tags })
    }
    return true
  })

  async function activate(versionId: string | null): Promise<void> {
    const marked = await setActivePersonaVersion(id!, versionId)
    if (marked.isErr)
      return tellError(t('personaStudio.versions.activeError'))
    await store.forceLoadPersonas()
    tellDone(versionId ? t('promptsLibrary.version.markedActive') : t('promptStudio.versions.activeCleared'))
  }

  async function deleteVersion(versionId: string): Promise<void> {
    if ((await deletePersonaVersion(versionId)).isErr)
      return tellError(t('personaStudio.versions.deleteError'))
    await store.forceLoadPersonas()
    const deleted = versions.value.find(({ id }) => id === versionId)
    if (deleted)
      tellDone(t('promptsLibrary.version.deleted', { version: deleted.versionNumber }))
    versions.value = versions.value.filter(({ id }) => id !== versionId)
    if (version.value?.id !== versionId)
      return
    const typed = isDirty.value ? copyRecord(draft.value) : undefined
    showVersion(inForce())
    if (typed)
      write(typed)
  }

  return {
    id,
    persona,
    versions,
    version,
    inForce,
    draft,
    isLoaded,
    hasFailed,
    isSaving,
    isShown,
    createdId,
    isGone,
    isDirty,
    load,
    leave,
    showVersion,
    discard: () => write(stored.value),
    save,
    saveAsVersion,
    activate,
    deleteVersion,
  }
})

export type PersonaEditor = ReturnType<typeof usePersonaEditor>

/*
 * Holds the editing state of one prompt and turns saving, versioning, activating and deleting into
 * store calls and notifications. `draft` is what the user types, `stored` is the content it is
 * compared with, and the dirty flags come from the difference. For an existing prompt load has to
 * run first, as it fills both. Once versions or the active one change, matchLibrary brings the
 * prompt's row in line with the version that chats get, which need not be the one shown.
 */
import type { PromptVersionRow } from '#ui/data/schema/schema.ts'
import { computed, reactive, ref } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { PROMPT_SOURCES } from '#ui/data/prompts/prompts.ts'
import { setActiveVersion } from '#ui/data/prompts/promptVersions.ts'
import { setPromptTags } from '#ui/data/tags/tags.ts'
import { invalidateTagFilters } from '#ui/kit/search/tagSource.ts'
import { deriveTitle } from '../../library/deriveTitle.ts'
import { usePromptsLibraryStore } from '../../library/promptsLibraryStore.ts'
import { usePromptStudioNotifications } from '../../notifications.ts'
import { usePromptTestRunStore } from '../runs/testRunStore.ts'
import { fetchTagNamesOfPrompt } from './promptTagRows.ts'
import { usePromptVersionStore } from './promptVersionStore.ts'

export interface PromptDraft { title: string, text: string, tags: string[] }

interface PromptEditorOptions {
  /** Without one a new prompt is written. */
  promptId?: string
  /** Where a new prompt goes. */
  folderId?: string
  onCreated?: (id: string) => void
}

/**
 * The order does not count: ['a', 'b'] and ['b', 'a'] are the same.
 */
const sameTags = (a: readonly string[], b: readonly string[]): boolean => a.length === b.length && a.every(tag => b.includes(tag))

/** A prompt while it is edited: the text of one of its versions, and what becomes of it. */
export function usePromptEditor({ promptId, folderId, onCreated }: PromptEditorOptions) {
  const library = usePromptsLibraryStore()
  const versionStore = usePromptVersionStore()
  const notify = usePromptStudioNotifications()

  const id = ref(promptId)
  const prompt = computed(() => id.value ? library.prompts.get(id.value) : undefined)
  const versions = computed(() => id.value ? versionStore.getVersionsForPrompt(id.value) : [])
  // Null while no version is shown; the draft is then compared with the prompt's own row.
  const versionId = ref<string | null>(null)
  // Looked up by id, so that a row replaced in the store after an update is picked up.
  const version = computed(() => versions.value.find(({ id }) => id === versionId.value))

  const draft = reactive<PromptDraft>({ title: '', text: '', tags: [] })
  const stored = reactive<PromptDraft>({ title: '', text: '', tags: [] })
  const isLoaded = ref(false)
  const isSaving = ref(false)
  // True only after loading, for an id that the library does not hold. A new prompt has no id yet
  // and so is not gone.
  const isGone = computed(() => isLoaded.value && id.value !== undefined && !prompt.value)
  const isTextDirty = computed(() => draft.title !== stored.title || draft.text !== stored.text)
  const isDirty = computed(() => !isGone.value && (isTextDirty.value || !sameTags(draft.tags, stored.tags)))

  /** The version that chats get. */
  const findValidVersion = (): PromptVersionRow | undefined => versions.value.find(({ id }) => id === prompt.value?.activeVersionId) ?? versions.value[0]

  /** The library shows, searches and copies the text that chats get. */
  async function matchLibrary(title = prompt.value?.title): Promise<void> {
    const text = findValidVersion()?.text ?? prompt.value?.text
    // Writes only on a difference. With versions 'two' and 'one' and none active, a row that says
    // 'one' is set to 'two'.
    if (prompt.value && (prompt.value.title !== title || prompt.value.text !== text))
      await library.updatePrompt(prompt.value.id, { title, text })
  }

  /** A prompt has one name, whatever it was called when the version was saved. */
  const contentOf = (shown?: PromptVersionRow) => ({ title: prompt.value?.title ?? '', text: (shown ?? prompt.value)?.text ?? '' })

  /** Unsaved edits stay, and are compared with this version from now on. */
  function compareWith(shown: PromptVersionRow | undefined): void {
    const { title, text } = contentOf(shown)
    // Has to be asked before `stored` changes, because it compares the draft with it. Draft 'typed
    // since' against stored 'saved' is dirty, so the draft stays and only `stored` moves to the
    // new version.
    if (!isTextDirty.value)
      Object.assign(draft, { title, text })
    Object.assign(stored, { title, text })
    versionId.value = shown?.id ?? null
  }

  async function load(): Promise<void> {
    // `prompt` reads from the library, so it is undefined until this is done.
    await library.ensureLoaded()
    if (id.value && prompt.value) {
      const [, tags] = await Promise.all([versionStore.loadVersions(id.value), fetchTagNamesOfPrompt(id.value)])
      stored.tags = tags.unwrap(undefined, () => [])
      // A copy, or else editing the draft's tags in place would change the stored ones and hide
      // the edit.
      draft.tags = [...stored.tags]
      // Text typed before loading ended counts as dirty and is kept.
      compareWith(findValidVersion())
    }
    // Also set when the prompt was not found, which is what turns isGone on.
    isLoaded.value = true
  }

  /** Drops what was not saved. */
  function showVersion(shown: PromptVersionRow): void {
    // Title and text only: tags belong to the prompt and not to a version, so edits to them stay.
    Object.assign(draft, contentOf(shown))
    Object.assign(stored, contentOf(shown))
    versionId.value = shown.id
  }

  function discard(): void {
    Object.assign(draft, { title: stored.title, text: stored.text, tags: [...stored.tags] })
  }

  /** Answers whether the tags are stored. Otherwise the user has been told, and they still count as changed. */
  async function saveTags(promptId: string, tags: string[]): Promise<boolean> {
    const saved = await setPromptTags(promptId, tags)
    if (saved.isErr) {
      logError('Failed to save the tags of a prompt', saved.error)
      notify.promptTagError()
      return false
    }
    // Takes the names from the answer and not from the argument, so that later comparisons use
    // what was stored.
    stored.tags = saved.value.map(({ name }) => name)
    invalidateTagFilters()
    return true
  }

  /** A prompt is used with the text of a version: the one that is shown gets the new text. */
  async function syncVersion(promptId: string, title: string, text: string): Promise<boolean> {
    // An empty list may also mean that the versions were not loaded, so they are fetched before
    // the prompt counts as having none. If that fails, the save must not pass as complete: a
    // version could still hold the old text.
    if (!versions.value.length && (await versionStore.loadVersions(promptId)).isErr)
      return false
    const targetId = versionId.value ?? findValidVersion()?.id
    // Without a version there is nothing to sync, as the text then lives in the prompt's row
    // alone.
    return !targetId || (await versionStore.updateVersionContent({ versionId: targetId, title, text })).isOk
  }

  async function update(promptId: string, { title, text, tags }: PromptDraft): Promise<boolean> {
    // The row comes first, then the version, then the tags. `stored` changes only after the first
    // two, so a failure before that leaves the text dirty and it can be saved again.
    const updated = await library.updatePrompt(promptId, {
      title,
      text,
      source: prompt.value?.source === PROMPT_SOURCES.OOTB ? PROMPT_SOURCES.CUSTOM : undefined,
    })
    if (updated.isErr) {
      notify.promptUpdateError()
      return false
    }
    if (!await syncVersion(promptId, title, text)) {
      notify.versionUpdateError()
      return false
    }
    // The row has just received the draft's text, even if an older version was edited. This puts
    // back the text that chats get.
    await matchLibrary()
    // Uses the copy that was saved and not the draft, so what was typed meanwhile still counts as
    // unsaved.
    Object.assign(stored, { title, text })
    if (!sameTags(tags, stored.tags) && !await saveTags(promptId, tags))
      return false
    notify.promptUpdateSuccess()
    return true
  }

  async function create({ title, text, tags }: PromptDraft): Promise<boolean> {
    const created = await library.savePrompts([{ title, text, folderId, source: PROMPT_SOURCES.CUSTOM }])
    if (created.isErr) {
      notify.promptCreateError()
      return false
    }
    const promptId = created.value[0]!.id
    // Set before the tags are saved: if those fail, the next save updates this prompt and does not
    // create a second one.
    id.value = promptId
    Object.assign(stored, { title, text })
    const areTagsSaved = tags.length === 0 || await saveTags(promptId, tags)
    if (areTagsSaved)
      notify.promptCreateSuccess()
    // Called even when the tags failed, because the prompt itself exists by now.
    onCreated?.(promptId)
    return areTagsSaved
  }

  async function whileSaving(work: () => Promise<boolean>): Promise<boolean> {
    // A second save during a running one is dropped, not queued, and answers false.
    if (isSaving.value || isGone.value)
      return false
    isSaving.value = true
    try {
      return await work()
    }
    finally {
      // Runs on a throw as well; otherwise no further save would get through.
      isSaving.value = false
    }
  }

  /** Copies the draft as it is now: the user may type on while it is saved. */
  function takeDraft(): PromptDraft {
    // The derived title goes into the draft itself, so that draft and stored title agree after
    // saving.
    if (!draft.title.trim())
      draft.title = deriveTitle(draft.text)
    return { title: draft.title, text: draft.text, tags: [...draft.tags] }
  }

  const save = (): Promise<boolean> => whileSaving(() => id.value ? update(id.value, takeDraft()) : create(takeDraft()))

  /** The first version would replace the prompt's text: saves that as a version, too. */
  async function keepFirstText(promptId: string, newText: string): Promise<boolean> {
    const { title = '', text = '' } = prompt.value ?? {}
    // Nothing to keep if there are versions already, or if the old text is blank or equal to the
    // new one. Otherwise, with 'row' stored and 'v1' typed, 'row' becomes version 1 and 'v1'
    // version 2.
    return versions.value.length > 0 || !text.trim() || text === newText || (await versionStore.saveVersion({ promptId, title, text })).isOk
  }

  const saveAsVersion = (changelog = ''): Promise<boolean> => whileSaving(async () => {
    const content = takeDraft()
    // A new prompt needs its id before it can have versions. Its row then holds the same text, so
    // keepFirstText adds no extra version.
    if (!id.value && !await create(content))
      return false
    const promptId = id.value!
    const { title, text } = content
    const isKept = await keepFirstText(promptId, text)
    const saved = isKept ? await versionStore.saveVersion({ promptId, title, text, changelog: changelog.trim() || undefined }) : undefined
    // Also covers a first text that could not be kept: the new version is then not written at all.
    if (!saved?.isOk) {
      notify.versionSaveError()
      return false
    }
    Object.assign(stored, { title, text })
    versionId.value = saved.value.id
    // The title is passed along because the row still has the old one. The text may be another
    // version's, if an older one is active.
    await matchLibrary(title)
    notify.versionSaved(saved.value.versionNumber)
    return true
  })

  async function markActive(activeVersionId: string | null): Promise<void> {
    const promptId = id.value
    if (!promptId)
      return
    if ((await setActiveVersion({ promptId, versionId: activeVersionId })).isErr)
      return notify.versionSetActiveError()
    // Must come before matchLibrary, which finds the version for chats through this id.
    library.patchPrompt(promptId, { activeVersionId })
    await matchLibrary()
    if (activeVersionId)
      notify.versionMarkedActive()
    else
      notify.showInfo(t('promptStudio.versions.activeCleared'))
  }

  async function deleteVersion({ id: deletedId, versionNumber }: PromptVersionRow): Promise<void> {
    if (versions.value.length <= 1)
      return notify.versionCannotDeleteLast()
    if ((await versionStore.removeVersion(deletedId)).isErr)
      return notify.versionDeleteError()
    // The runs of the deleted version no longer name one.
    if (id.value)
      void usePromptTestRunStore().loadTestRuns(id.value)
    // The version is already out of the list. markActive(null) clears the reference and calls
    // matchLibrary itself, hence the else.
    if (prompt.value?.activeVersionId === deletedId)
      await markActive(null)
    else
      await matchLibrary()
    // Falls back to the newest version that is left. Unsaved text survives, which showVersion
    // would drop.
    if (versionId.value === deletedId)
      compareWith(versions.value[0])
    notify.versionDeleted(versionNumber)
  }

  return {
    id,
    prompt,
    versions,
    version,
    draft,
    isLoaded,
    isSaving,
    isGone,
    isDirty,
    isTextDirty,
    load,
    showVersion,
    discard,
    save,
    saveAsVersion,
    markActive,
    deleteVersion,
  }
}

export type PromptEditor = ReturnType<typeof usePromptEditor>

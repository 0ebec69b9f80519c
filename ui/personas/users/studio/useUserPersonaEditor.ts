/*
 * Holds a user persona while it is edited: the form, the JSON of the form as last stored, and the
 * list of versions. Comparing the first two tells whether there is something to save, and unsaved
 * typing is kept as a draft that loading picks up again. For an existing user persona, load must
 * run first, as the form starts out empty. Saving writes a snapshot, rereads the versions and then
 * shows what is stored, with any newer typing laid over it.
 */
import type { UserPersonaContent } from '#ui/data/personas/userPersonas.ts'
import type { UserPersonaVersionRow } from '#ui/data/schema/schema.ts'
import type { MemoryDraft } from '../memories/memoryRecords.ts'
import { computed, ref, shallowRef, watch } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { tellDone, tellError } from '#ui/core/notices/toast.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'
import { listUserPersonaVersions } from '#ui/data/personas/userPersonas.ts'
import { usePersonaFoldersStore } from '../../library/personaFoldersStore.ts'
import { toMemory, toMemoryDraft } from '../memories/memoryRecords.ts'
import { useUserPersonasStore } from '../userPersonasStore.ts'

export interface UserPersonaForm {
  name: string
  description: string
  avatarImageDataUrl: string | null
  avatarIconName: string
  memories: MemoryDraft[]
}

/**
 * Forms are compared as JSON text, so the order of these fields counts: the same content must give
 * the same string.
 */
function toForm({ name = '', description, avatarImageDataUrl, avatarIconName, memories }: Partial<UserPersonaContent> = {}): UserPersonaForm {
  return {
    name,
    description: description ?? '',
    avatarImageDataUrl: avatarImageDataUrl ?? null,
    avatarIconName: avatarIconName ?? 'tabler:user',
    memories: (memories ?? []).map(memory => toMemoryDraft(memory)),
  }
}

/** Only memories that were changed get a new time. */
function toContent({ name, description, memories, ...look }: UserPersonaForm, before: UserPersonaForm): UserPersonaContent {
  // Compared as whole JSON, so a memory that was edited and then put back keeps its old time,
  // while a new one is not in the set and gets a time.
  const unchanged = new Set(before.memories.map(memory => JSON.stringify(memory)))
  const updatedAt = new Date().toISOString()
  // A memory whose texts and pairs were all emptied yields nothing from toMemory and is dropped
  // here, so clearing it deletes it on saving.
  return {
    ...look,
    name: name.trim(),
    description: description.trim() || null,
    memories: memories.flatMap(memory => toMemory(unchanged.has(JSON.stringify(memory)) ? memory : { ...memory, updatedAt }) ?? []),
  }
}

/** What was typed over an older form, on the one of today: a chat may have added a memory since. */
function retype({ stored, form }: { stored: string, form: UserPersonaForm }, now: UserPersonaForm): UserPersonaForm {
  const before = JSON.parse(stored) as UserPersonaForm
  const typed = Object.fromEntries(
    Object.entries(form).filter(([field, value]) => JSON.stringify(value) !== JSON.stringify(before[field as keyof UserPersonaForm])),
  )
  // Memories that came in since the typing began. If the older form had a and b, the user removed
  // b, and today's has a, b and c, then only c is added and the result is a and c.
  const added = now.memories.filter(({ id }) => !before.memories.some(memory => memory.id === id))
  return { ...now, ...typed, ...typed.memories && { memories: [...form.memories, ...added] } }
}

interface EditorOptions {
  /** Without one a new user persona is written. */
  userPersonaId?: string
  /** The folder for a new user persona; without it, the default one. */
  folderId?: string
  onCreated: (id: string) => unknown
}

/** A user persona while it is edited: the content of one of its versions. */
export function useUserPersonaEditor({ userPersonaId, folderId, onCreated }: EditorOptions) {
  const store = useUserPersonasStore()
  const folders = usePersonaFoldersStore()

  const id = ref(userPersonaId)
  const persona = computed(() => id.value ? store.findLoaded(id.value) : undefined)
  const versions = shallowRef<UserPersonaVersionRow[]>([])
  const versionId = ref<string>()
  const form = ref(toForm())
  /** The form as it was stored, as JSON. */
  const stored = ref(JSON.stringify(form.value))
  const isLoaded = ref(false)
  const isSaving = ref(false)
  /** A deleted user persona cannot be saved any more. */
  const isGone = computed(() => id.value !== undefined && !persona.value)
  const isDirty = computed(() => !isGone.value && JSON.stringify(form.value) !== stored.value)
  const canSave = computed(() => isDirty.value && form.value.name.trim() !== '')

  const discard = (): void => void (form.value = JSON.parse(stored.value))

  /** Without a version, shows the user persona's present content. */
  function show(version: UserPersonaVersionRow | undefined): void {
    versionId.value = version?.id
    // Must come before discard, which fills the form from it. Typing is lost here, so callers that
    // want to keep it put it back afterwards.
    stored.value = JSON.stringify(toForm(version ?? persona.value))
    discard()
  }
  // Falls back from the active version to the first in the list, and without any versions to the
  // user persona's own content.
  const showInForce = () => show(versions.value.find(version => version.id === persona.value?.activeVersionId) ?? versions.value[0])

  async function readVersions(): Promise<void> {
    versions.value = (await listUserPersonaVersions(id.value!)).unwrap(undefined, () => versions.value)
  }

  /** What is typed and not saved outlives a reload. */
  const unsaved = useDraft(() => `user-persona:${id.value ?? 'new'}`)
  // The stored form goes along with the typing, so that load can tell which content it was based
  // on.
  watch(() => isDirty.value ? JSON.stringify({ stored: stored.value, form: form.value }) : undefined, text => unsaved.value = text)

  /** Answers false when no user persona has this id. */
  async function load(): Promise<boolean> {
    const kept = tryParseJson(unsaved.value ?? null) as { stored: string, form: UserPersonaForm } | null
    if (id.value) {
      if (!await store.findUserPersonaById(id.value))
        return false
      await readVersions()
      showInForce()
    }
    const typedFor = versions.value.find(version => JSON.stringify(toForm(version)) === kept?.stored)
    if (typedFor)
      show(typedFor)
    // Typing that matches a version, or belongs to a new user persona, returns as it was.
    // Otherwise the content has changed since, and only the fields that were typed over are laid
    // on it.
    if (kept)
      form.value = typedFor || !id.value ? kept.form : retype(kept, form.value)
    isLoaded.value = true
    return true
  }

  async function write(content: UserPersonaContent, asVersion: boolean) {
    // The first save creates the user persona, whatever `asVersion` says.
    if (!id.value)
      return store.addUserPersona({ ...content, folderId: folderId ?? folders.defaultUserFolderId })
    // With no version shown there is none to update, so a plain save adds one, too.
    return asVersion || !versionId.value ? store.addVersion(id.value, content) : store.updateVersion(versionId.value, content)
  }

  async function save(asVersion = false): Promise<void> {
    // Fixed before the first await, because typing can go on during the write. It is what gets
    // stored and what later typing is compared with.
    const snapshot = JSON.stringify(form.value)
    isSaving.value = true
    const saved = await write(toContent(JSON.parse(snapshot), JSON.parse(stored.value)), asVersion)
    isSaving.value = false
    if (saved.isErr)
      return tellError(t(asVersion ? 'userPersonas.versions.saveError' : 'userPersonas.saveError'))
    stored.value = snapshot
    tellDone(asVersion && 'versionNumber' in saved.value ? t('userPersonas.versions.savedAs', { version: saved.value.versionNumber }) : t('userPersonas.saved'))
    if (!id.value) {
      // Cleared while the id is still unset, because the draft's key depends on it. After the next
      // line the key is another one, and the old text would turn up in the next new user persona.
      unsaved.value = undefined
      id.value = saved.value.id
      onCreated(saved.value.id)
    }
    await readVersions()
    // What was typed meanwhile stays, unsaved.
    const typed = JSON.stringify(form.value) === snapshot ? undefined : form.value
    // After a first save the answered id is that of the user persona, not of a version, so the one
    // in force is shown instead.
    const written = versions.value.find(version => version.id === saved.value.id)
    written ? show(written) : showInForce()
    if (typed)
      form.value = typed
  }

  // Changes which version is in force; the form and the version shown stay as they are.
  async function activate(version: string | null): Promise<void> {
    if ((await store.setActiveVersion(id.value!, version)).isErr)
      tellError(t('userPersonas.versions.activeError'))
  }

  async function deleteVersion(deletedId: string): Promise<void> {
    if ((await store.deleteVersion(deletedId)).isErr)
      return tellError(t('userPersonas.versions.deleteError'))
    await readVersions()
    if (versionId.value !== deletedId)
      return
    // Typing moves over to the version shown next and is unsaved there. An untouched form is
    // dropped, as it only repeats the deleted version.
    const typed = isDirty.value ? form.value : undefined
    showInForce()
    if (typed)
      form.value = typed
  }

  return { id, persona, versions, versionId, form, isLoaded, isSaving, isDirty, canSave, load, show, discard, save, activate, deleteVersion }
}

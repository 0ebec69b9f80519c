/*
 * Holds the form of the stack editor and turns it into a stored stack. Selecting a stack copies it
 * into the form, while a new draft gets an id of its own before any row exists. Saving inserts the
 * draft under that id or writes the edited fields of an existing row, then loads the stacks again
 * and selects the saved one. The flag isNewDraft decides between the two ways of saving, and also
 * whether closing the editor throws away what was read for the draft.
 */
import type { Result } from '#ui/core/result.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { KnowledgeStackForm, StacksState } from './stacksState.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { copyRecord } from '#ui/core/json.ts'
import { logError } from '#ui/core/log/log.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { useNotificationLogger } from '#ui/data/notifications/notificationLogger.ts'
import { schemaKnowledgeStacks } from '#ui/data/schema/schema.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { fetchKnowledgeStackById, fetchKnowledgeStackFolders, ITEM_LISTS } from '../records/knowledgeStacks.ts'
import { withKnowledgeStackV2Marker } from '../records/nextGenMarker.ts'
import { resolveStackFolder } from '../records/stackFolders.ts'
import { forgetStackFiles } from '../sources/stackFiles.ts'
import { findComposeDefaults } from './stackSettings.ts'
import { writeStack } from './writeStack.ts'

/**
 * Shared by all new stacks, so a form that is edited in place needs a copy of it.
 */
const EMPTY_LISTS = { files: [], folders: [], notes: [], youTubeLinks: [], webLinks: [], conversations: [], conversationProjects: [], obsidianVaults: [] }

/** Where a note waits that is being written for a stack, or being changed. */
export const noteDraftKey = (ownerId: string): string => `stack-note:${ownerId}`

/** A note as its draft holds it. */
export const toNoteDraft = ({ title = '', content = '' }: { title?: string, content?: string }): string => JSON.stringify({ title, content })

/** Deletes what a dropped draft has left: the pages and videos that were read for it, and a half written note. */
function forgetDraft({ newId }: KnowledgeStackForm): void {
  // Only drafts carry newId, which is why close calls this for new drafts alone.
  useDraft(() => noteDraftKey(newId!)).value = undefined
  void forgetStackFiles({ workspaceSlug: useWorkspacesStore().activeWorkspace!.slug, knowledgeStackId: newId! })
}

/** The stack in the editor, and how new ones are made. */
export function createStackEditing(
  {
    knowledgeStacksById,
    folders,
    expandedKeys,
    selectedKnowledgeStackId,
    selectedFolderId,
    defaultFolderId,
    currentForm,
    isNewDraft,
    applyUpdatedStack,
    attempt,
  }: StacksState,
  load: () => Promise<void>,
) {
  // The draft has to be forgotten before the form is emptied, since its newId is needed for that.
  // After a successful save isNewDraft is false, so closing then leaves the files of the stack
  // alone.
  function close(): void {
    if (isNewDraft.value && currentForm.value)
      forgetDraft(currentForm.value)
    selectedKnowledgeStackId.value = null
    currentForm.value = null
    isNewDraft.value = false
  }

  async function selectKnowledgeStack(id: string): Promise<void> {
    // The row in memory is preferred, and the database is asked only when it is not there. An id
    // that neither knows leaves the editor as it was.
    const stack = knowledgeStacksById.value.get(id) ?? await fetchKnowledgeStackById(id)
    if (!stack)
      return
    selectedKnowledgeStackId.value = id
    isNewDraft.value = false
    // A copy, so that edits do not reach the row in the list before they are saved.
    currentForm.value = copyRecord(stack) ?? null
  }

  async function startNewDraft({ title = '', folderId }: { title?: string, folderId?: string | null } = {}): Promise<void> {
    // A null folder is treated like none given: the default folder comes next, then the selected
    // one.
    const target = folderId ?? defaultFolderId.value ?? selectedFolderId.value
    // Awaited before anything is changed, so the selection and the form switch together and a
    // failure here leaves the open form untouched.
    const composeSettings = await findComposeDefaults()
    selectedKnowledgeStackId.value = null
    selectedFolderId.value = target
    currentForm.value = {
      ...copyRecord(EMPTY_LISTS)!,
      newId: generateId(),
      title,
      text: '',
      source: 'custom',
      sortOrder: null,
      folderId: target,
      status: 'draft',
      composeStats: null,
      composeSettings,
      querySettings: {},
      vectorInfo: null,
      extras: null,
      createdAt: '',
      updatedAt: null,
    }
    isNewDraft.value = true
  }

  async function insert(form: Partial<KnowledgeStackForm> & { title: string }): Promise<KnowledgeStackRow> {
    // The draft's newId becomes the id of the row, so files stored under it while drafting still
    // belong to the stack. Dates, stats and vectorInfo are taken out and not inserted: a new row
    // claims no vectors.
    const { id, newId, createdAt, updatedAt, composeStats, vectorInfo, ...values } = form
    // The order matters: the form's values override the defaults above them, while the settings,
    // folder and marker below override the form.
    const [row] = await getWorkspaceDb().insert(schemaKnowledgeStacks).values({
      ...EMPTY_LISTS,
      id: newId,
      text: '',
      status: 'draft',
      source: 'custom',
      querySettings: {},
      ...values,
      composeSettings: form.composeSettings ?? await findComposeDefaults(),
      folderId: await resolveStackFolder(form.folderId, defaultFolderId.value, selectedFolderId.value),
      extras: withKnowledgeStackV2Marker(form.extras ?? null),
    }).returning()
    return row!
  }

  function createQuickKnowledgeStack({ title, folderId }: { title: string, folderId?: string | null }): Promise<Result<KnowledgeStackRow>> {
    return attempt(async () => {
      if (!title.trim())
        throw new Error('Knowledge stack title is required')
      const row = await insert({ title: title.trim(), folderId })
      folders.value = await fetchKnowledgeStackFolders()
      // Opens the folder, so that the user sees the new stack.
      expandedKeys.value = { ...expandedKeys.value, [row.folderId!]: true }
      applyUpdatedStack(row)
      return row
    })
  }

  // A failed save leaves the form and isNewDraft as they are, so the user loses nothing and can
  // try again.
  async function saveKnowledgeStack(form: KnowledgeStackForm): Promise<Result<KnowledgeStackRow>> {
    const saved = await attempt(async () => {
      const title = form.title.trim()
      if (!title)
        throw new Error('Knowledge stack title is required')
      const { id } = form
      if (isNewDraft.value || !id)
        return insert({ ...form, title })
      const { text, composeSettings, querySettings, status, source } = form
      // A list that the form lacks is stored as empty. The vaults are named here in addition to
      // ITEM_LISTS.
      const lists = Object.fromEntries([...ITEM_LISTS, 'obsidianVaults' as const].map(list => [list, form[list] ?? []]))
      // Extras, stats and vectorInfo are left out on purpose of this list of fields: the form's
      // copy of them may be older than what a compose has stored since.
      return writeStack(id, { title, text, composeSettings, querySettings, status, source, ...lists, folderId: await resolveStackFolder(form.folderId) })
    })
    if (saved.isErr) {
      logError('[ks2] save failed', saved.error)
      void useNotificationLogger().exposeException({
        error: saved.error,
        message: t('knowledgeStack.messages.notSaved'),
        options: { metadata: { action: 'save', knowledgeStackId: form.id, title: form.title } },
      })
      return saved
    }
    // From here on the row exists. If the flag stayed set, another save would insert the same
    // newId again, and closing would delete the files of the saved stack.
    isNewDraft.value = false
    // Loading goes first because selectKnowledgeStack prefers the row in memory, which could
    // otherwise be the one from before the save.
    await load()
    await selectKnowledgeStack(saved.value.id)
    return saved
  }

  return { close, selectKnowledgeStack, startNewDraft, createQuickKnowledgeStack, saveKnowledgeStack }
}

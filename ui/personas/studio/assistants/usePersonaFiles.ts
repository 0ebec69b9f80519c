/*
 * Moves personas between the workspace and files. An import begins in chooseImport, which notes
 * the target folder and opens the picker; the dialog's change handler then imports the archive,
 * reloads the store and tells the outcome. Exports go the other way, from rows to a download.
 */
import type { PersonaRow } from '#ui/data/schema/schema.ts'
import { useFileDialog } from '@vueuse/core'
import { reasonOr } from '#ui/core/i18n/desktopErrors.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellExported } from '#ui/core/notices/tellExported.ts'
import { tellDone, tellError } from '#ui/core/notices/toast.ts'
import { downloadBlobAsFile, downloadTextAsFile } from '#ui/core/system/downloads.ts'
import { exportPersonas, importPersonas, PERSONAS_ARCHIVE } from '#ui/data/personas/personaArchives.ts'
import { fetchPersonaTagNames } from '#ui/data/tags/tags.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useVariableQuestion } from '#ui/kit/overlays/useVariableQuestion.ts'
import { invalidateTagFilters } from '#ui/kit/search/tagSource.ts'
import { findKnownProviders } from '#ui/models/registry/knownProviders.ts'
import { usePersonasStore } from '../../library/personasStore.ts'
import { toMarkdown } from './personaMarkdown.ts'

/** Personas as files: archives for other workspaces, and a text to read. */
export function usePersonaFiles() {
  const store = usePersonasStore()
  const workspaces = useWorkspacesStore()
  const askAboutVariables = useVariableQuestion()

  const dialog = useFileDialog({ accept: '.zip,application/zip', multiple: false, reset: true })
  // Carries the folder from chooseImport to the change handler, which runs later and gets only the
  // files.
  let targetFolderId: string | undefined
  dialog.onChange(async (files) => {
    await workspaces.ensureLoaded()
    if (!files?.[0] || !workspaces.activeWorkspace)
      return
    // Counted before the import, because an error result says nothing of how many arrived. With 4
    // personas before and 6 after the reload, arrived is 2 and the notice tells of a partial
    // import.
    const before = store.personas.length
    const providers = await findKnownProviders()
    const imported = await importPersonas(files[0], workspaces.activeWorkspace, askAboutVariables, providers, targetFolderId)
    await store.forceLoadPersonas()
    invalidateTagFilters()
    const arrived = store.personas.length - before
    // After a failure, the personas imported before it stay.
    if (imported.isErr)
      return tellError(arrived > 0 ? t('personaStudio.files.importedPartly', {}, arrived) : reasonOr(imported.error, t('personaStudio.files.importError')))
    tellDone(providers.noteForeign(t('personaStudio.files.imported', {}, imported.value.length)))
  })

  return {
    chooseImport(folderId?: string): void {
      // Set on each call, also to undefined, so the folder of an earlier import does not stick.
      targetFolderId = folderId
      dialog.open()
    },
    async exportArchive(ids: readonly string[]): Promise<void> {
      await workspaces.ensureLoaded()
      // The filter drops ids the store does not know and passes the personas on in the store's
      // order, not in that of ids.
      const exported = await exportPersonas(store.personas.filter(({ id }) => ids.includes(id)), workspaces.activeWorkspace!)
      if (exported.isErr)
        return tellError(t('personaStudio.files.exportError'))
      downloadBlobAsFile(exported.value.archive, PERSONAS_ARCHIVE)
      tellExported(t('personaStudio.files.exported', { fileName: PERSONAS_ARCHIVE }), exported.value.missing)
    },
    async exportPrompt(persona: PersonaRow): Promise<void> {
      // A failed lookup counts as no tags, so the text is still exported.
      const tags = (await fetchPersonaTagNames()).unwrap(names => names.get(persona.id) ?? [], () => [])
      // Each run of characters other than letters, numbers, spaces, dots, underscores and hyphens
      // becomes one hyphen: "Q&A: Ada" gives "Q-A- Ada".
      const name = persona.name.replace(/[^\p{L}\p{N} ._-]+/gu, '-')
      downloadTextAsFile('md', toMarkdown(persona, tags), 'text/markdown', name)
      tellDone(t('personaStudio.files.exported', { fileName: `${name}.md` }))
    },
  }
}

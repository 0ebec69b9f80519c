/*
 * Builds the options of a folder picker from the skills store. The list is computed, so it follows
 * changes to the store's folders.
 */
import type { ComputedRef } from 'vue'
import { computed } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { folderName } from '#ui/core/texts/folderName.ts'
import { DEFAULT_SKILL_ORPHANAGE_FOLDER_ID } from '#ui/data/folders.ts'
import { useSkillsStore } from '../store/skillsStore.ts'

/** The folders that skills can be installed into. "Misc" is offered before it exists, too. */
export function useInstallFolders(): ComputedRef<{ label: string, value: string }[]> {
  const skills = useSkillsStore()
  return computed(() => {
    const items = skills.folders.map(folder => ({ label: folderName(folder), value: folder.id }))
    // Looks for the id, not the label, so a renamed default folder is not offered twice.
    return items.some(({ value }) => value === DEFAULT_SKILL_ORPHANAGE_FOLDER_ID)
      ? items
      : [{ label: t('project.orphanageProjectName'), value: DEFAULT_SKILL_ORPHANAGE_FOLDER_ID }, ...items]
  })
}

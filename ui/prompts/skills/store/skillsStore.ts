import type { RepoSkillRequest } from '#shared/channels/skills.ts'
import type { SkillFolderRow } from '#ui/data/schema/schema.ts'
import type { SkillFolderValues } from '#ui/data/skills/skillFolders.ts'
import type { SkillPreference } from '#ui/data/skills/skillPreferences.ts'
import type { InstalledSkill, NewSkill } from './installedSkills.ts'
import { defineStore } from 'pinia'
import { ref, shallowRef } from 'vue'
import { changeSkillMdContent } from '#shared/skills/skillMd.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { deleteSkillFolderRow, fetchSkillFolders, saveSkillFolder, updateSkillFolder } from '#ui/data/skills/skillFolders.ts'
import { saveSkillPreference } from '#ui/data/skills/skillPreferences.ts'
import { askSkills } from './askSkills.ts'
import { buildAvailableSkillsXml } from './availableSkillsXml.ts'
import { createCustomSkill, deleteSkills, discoverInstalledSkills, installSkillFromRepo, setSkillEnabled } from './installedSkills.ts'

/** The user's skills and their folders. What is written through the store shows at once. */
export const useSkillsStore = defineStore('skillsStore', () => {
  const skills = shallowRef<readonly InstalledSkill[]>([])
  const folders = shallowRef<readonly SkillFolderRow[]>([])
  const isLoading = ref(false)
  const isLoaded = ref(false)

  async function readSkills(): Promise<void> {
    const before = [skills.value, folders.value]
    const found = (await discoverInstalledSkills()).unwrap()
    const rows = (await fetchSkillFolders()).unwrap()
    // The rows may lack a change that was made meanwhile: read again.
    if (skills.value !== before[0] || folders.value !== before[1])
      return readSkills()
    skills.value = found
    folders.value = rows
    isLoaded.value = true
  }

  /** Lists the disk anew: skills may have come or gone by other ways. */
  async function loadSkills(): Promise<Result<void>> {
    isLoading.value = true
    const read = await Result.from(readSkills)
    isLoading.value = false
    if (read.isErr)
      logError('Failed to load the skills', read.error)
    return read
  }

  const findSkill = (skillId: string | undefined): InstalledSkill | undefined => skills.value.find(skill => skill.skillId === skillId)

  function patch(skillId: string, changes: Partial<InstalledSkill>): void {
    skills.value = skills.value.map(skill => skill.skillId === skillId ? { ...skill, ...changes } : skill)
  }

  async function thenPut(written: Promise<Result<InstalledSkill>>): Promise<Result<InstalledSkill>> {
    const result = await written
    if (result.isOk) {
      skills.value = [...skills.value.filter(({ skillId }) => skillId !== result.value.skillId), result.value]
      // The folder "Misc" may have been made for the skill.
      if (!folders.value.some(({ id }) => id === result.value.folderId))
        folders.value = (await fetchSkillFolders()).unwrap(rows => rows, () => folders.value)
    }
    return result
  }

  async function thenPutFolder(written: Promise<Result<SkillFolderRow>>): Promise<Result<SkillFolderRow>> {
    const result = await written
    if (result.isOk) {
      const isKnown = folders.value.some(({ id }) => id === result.value.id)
      folders.value = isKnown ? folders.value.map(folder => folder.id === result.value.id ? result.value : folder) : [...folders.value, result.value]
    }
    return result
  }

  /** Shows what is on the disk afterwards, whether all went or not. */
  async function removeSkills(skillIds: string[]): Promise<Result<number>> {
    const deleted = await deleteSkills(skillIds)
    await loadSkills()
    return deleted
  }

  return {
    skills,
    folders,
    isLoading,
    isLoaded,
    loadSkills,
    findSkill,
    /** For the first prompt of a coding agent. */
    getEnabledSkillsXml: ({ agentId }: { agentId?: string } = {}) => buildAvailableSkillsXml({ skills: skills.value, agentId }),

    createSkill: (skill: NewSkill) => thenPut(createCustomSkill(skill)),
    installSkill: (request: RepoSkillRequest, folderId?: string) => thenPut(installSkillFromRepo(request, folderId)),
    /** Changes only the description and the instructions; the rest of the file's head stays as it is now. */
    updateSkill: (skillId: string, text: { description: string, instructions: string }): Promise<Result<void>> => Result.from(async () => {
      const before = await askSkills('skills:readContent', { skillId })
      const { meta } = await askSkills('skills:update', { skillId, content: changeSkillMdContent(before, { name: skillId, ...text }) })
      patch(skillId, { meta })
    }),
    toggleSkillEnabled: (skillId: string, isEnabled: boolean): Promise<Result<void>> => Result.from(async () => {
      await setSkillEnabled(skillId, isEnabled)
      patch(skillId, { isEnabled })
    }),
    /** Changes the skill's tags or folder. */
    fileSkill: (skillId: string, changes: Partial<Pick<SkillPreference, 'folderId' | 'tags'>>): Promise<Result<void>> => Result.from(async () => {
      await saveSkillPreference(skillId, changes)
      patch(skillId, changes)
    }),
    deleteSkills: removeSkills,

    saveFolder: (folder: SkillFolderValues) => thenPutFolder(saveSkillFolder(folder)),
    updateFolder: (id: string, changes: Partial<SkillFolderValues>) => thenPutFolder(updateSkillFolder(id, changes)),
    /** Also deletes its skills. The folder stays if one of them does. */
    deleteFolder: (id: string): Promise<Result<void>> => Result.from(async () => {
      await Result.orThrow(removeSkills(skills.value.filter(({ folderId }) => folderId === id).map(({ skillId }) => skillId)))
      await Result.orThrow(deleteSkillFolderRow(id))
      folders.value = folders.value.filter(folder => folder.id !== id)
    }),
  }
})

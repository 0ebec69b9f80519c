import type { RepoSkillRequest, SkillInfo } from '#shared/channels/skills.ts'
import type { SkillText } from '#shared/skills/skillMd.ts'
import type { SkillPreference } from '#ui/data/skills/skillPreferences.ts'
import { buildSkillMdContent, changeSkillMdContent, renameSkill } from '#shared/skills/skillMd.ts'
import { announceDeletion } from '#ui/core/deletions.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { Result } from '#ui/core/result.ts'
import { DEFAULT_SKILL_ORPHANAGE_FOLDER_ID } from '#ui/data/folders.ts'
import { deleteSkillPreferences, deleteSkillPreferencesElsewhere, fetchEnabledSkillIds, fetchSkillPreferences, saveSkillPreference } from '#ui/data/skills/skillPreferences.ts'
import { askSkills } from './askSkills.ts'

/** A skill on the disk, and what this workspace has made of it. */
export interface InstalledSkill extends SkillInfo, SkillPreference {}

/** Lets coding agents find the skills that are enabled here. Without ids, all links are brought up to date. */
export async function syncSkillLinks(skillIds?: string[]): Promise<void> {
  // Reads the list last: when two skills are switched at once, the newer state counts.
  await askSkills('skills:syncAgentLinks', { enabledSkillIds: await fetchEnabledSkillIds(), skillIds })
}

export function discoverInstalledSkills(): Promise<Result<InstalledSkill[]>> {
  return Result.from(async () => {
    const { skills } = await askSkills('skills:discover')
    const preferences = await fetchSkillPreferences(skills.map(({ skillId }) => skillId))
    return skills.map(skill => ({ ...skill, ...preferences.get(skill.skillId)! }))
  })
}

export async function setSkillEnabled(skillId: string, isEnabled: boolean): Promise<void> {
  await saveSkillPreference(skillId, { isEnabled })
  await syncSkillLinks([skillId])
}

async function welcome(
  skill: SkillInfo,
  { folderId = DEFAULT_SKILL_ORPHANAGE_FOLDER_ID, isEnabled = true }: { folderId?: string, isEnabled?: boolean },
): Promise<InstalledSkill> {
  await saveSkillPreference(skill.skillId, { isEnabled, folderId })
  await syncSkillLinks([skill.skillId])
  return { ...skill, isEnabled, folderId, tags: (await fetchSkillPreferences([skill.skillId])).get(skill.skillId)!.tags }
}

export interface NewSkill extends SkillText {
  /** "Misc" without one. */
  folderId?: string
  /** True by default. */
  isEnabled?: boolean
  /** The skill whose other files are copied, too. */
  copyOf?: string
}

/** A copy keeps all else that stands in the head of the original, such as that only the user may call it. */
async function writeSkillMd(text: SkillText, copyOf: string | undefined): Promise<string> {
  const original = copyOf && await askSkills('skills:readContent', { skillId: copyOf }).catch(() => undefined)
  return original ? renameSkill(changeSkillMdContent(original, text), text.name) : buildSkillMdContent(text)
}

export function createCustomSkill({ folderId, isEnabled, copyOf, ...text }: NewSkill): Promise<Result<InstalledSkill>> {
  return Result.from(async () =>
    welcome(await askSkills('skills:create', { name: text.name, content: await writeSkillMd(text, copyOf), copyOf }), { folderId, isEnabled }),
  )
}

export function installSkillFromRepo(
  { skillId, repoOwner, repoName, repoPath, files, defaultBranch }: RepoSkillRequest,
  folderId?: string,
): Promise<Result<InstalledSkill>> {
  return Result.from(async () => {
    if (!isRunningAsApp)
      throw new Error('Skill installation is only available in desktop app')
    const { skills: before } = await askSkills('skills:discover')
    const skill = await askSkills('skills:installFromRepo', { skillId, repoOwner, repoName, repoPath, files: [...files], defaultBranch })
    // A skill installed again keeps its folder, its tags and whether it is enabled.
    return before.some(({ skillId }) => skillId === skill.skillId)
      ? { ...skill, ...(await fetchSkillPreferences([skill.skillId])).get(skill.skillId)! }
      : welcome(skill, { folderId })
  })
}

/** Deletes one after the other; the first failure ends it. The caller has to list the skills anew, since some may be gone. */
export function deleteSkills(skillIds: string[]): Promise<Result<number>> {
  return Result.from(async () => {
    const deleted: string[] = []
    try {
      for (const skillId of new Set(skillIds.map(id => id.trim()).filter(Boolean))) {
        await askSkills('skills:delete', { skillId }).catch(async (error) => {
          // The links were deleted first: a skill that stays needs them.
          await syncSkillLinks([skillId])
          throw error
        })
        await deleteSkillPreferences([skillId])
        deleted.push(skillId)
      }
    }
    finally {
      await announceDeletion('skill', deleted)
      // Not awaited: the disk of another workspace may take long to answer.
      if (deleted.length > 0)
        void deleteSkillPreferencesElsewhere(deleted)
    }
    return deleted.length
  })
}

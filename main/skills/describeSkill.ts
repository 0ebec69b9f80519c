/*
 * Builds a skill's record from its text alone: the paths are joined without looking at the disk,
 * so the folder need not exist yet.
 */
import type { SkillInfo } from '#shared/channels/skills.ts'
import { join } from 'node:path'
import { parseSkillFrontmatter } from '#shared/skills/skillMd.ts'
import { SKILL_FILE } from './skillFolders.ts'

/** Nothing when the text is no valid skill. */
export function describeSkill(folder: string, skillId: string, content: string): SkillInfo | undefined {
  const meta = parseSkillFrontmatter(content)
  const path = join(folder, skillId)
  return meta ? { skillId, path, skillMdPath: join(path, SKILL_FILE), meta } : undefined
}

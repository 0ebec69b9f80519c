import type { InstalledSkill } from './installedSkills.ts'
import { AGENT_NATIVE_SKILLS_DIRS } from '#shared/skills/agentSkillFolders.ts'

const escapeXml = (text: string): string => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

/** Tells a coding agent of the enabled skills. Nothing for agents that find the links in their own folders. */
export function buildAvailableSkillsXml({ skills, agentId }: { skills: readonly InstalledSkill[], agentId?: string }): string | undefined {
  const enabled = skills.filter(({ isEnabled }) => isEnabled)
  if (!enabled.length || Object.hasOwn(AGENT_NATIVE_SKILLS_DIRS, agentId ?? ''))
    return undefined
  return ['<available_skills>', ...enabled.flatMap(({ meta, skillMdPath }) => [
    '  <skill>',
    `    <name>${escapeXml(meta.name)}</name>`,
    `    <description>${escapeXml(meta.description)}</description>`,
    `    <location>${escapeXml(skillMdPath)}</location>`,
    '  </skill>',
  ]), '</available_skills>'].join('\n')
}

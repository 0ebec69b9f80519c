import { join } from 'node:path'

/** Names of folders for a skill that is arriving ("tmp") or being replaced ("old"). */
const UNFINISHED = /^\.(.+)\.(tmp|old)-\d+-[0-9a-z]{8}$/

/** A path beside the skills that no listing shows. */
export function unfinishedPath(skillsFolder: string, skillId: string, kind: 'tmp' | 'old'): string {
  const letters = Math.random().toString(36).slice(2).padEnd(8, '0').slice(0, 8)
  return join(skillsFolder, `.${skillId}.${kind}-${Date.now()}-${letters}`)
}

export function readUnfinished(name: string): { skillId: string, isFormer: boolean } | undefined {
  const [, skillId, kind] = UNFINISHED.exec(name) ?? []
  return skillId ? { skillId, isFormer: kind === 'old' } : undefined
}

/** Skills lie side by side in one folder: a name that leads elsewhere is none. */
export function normalizeSkillId(given: string): string {
  const skillId = given.trim()
  if (!skillId)
    throw new Error('[skills] skillId is required')
  if (skillId === '.' || skillId === '..' || /[/\\]/.test(skillId) || UNFINISHED.test(skillId))
    throw new Error(`[skills] Invalid skillId: ${given}`)
  return skillId
}

const normalizeParts = (path: string) => path.replaceAll('\\', '/').split('/').filter(Boolean)
const leadsElsewhere = (part: string) => part === '.' || part === '..'

export function normalizeRepoPath(given: string): string {
  const parts = normalizeParts(given)
  if (parts.some(leadsElsewhere))
    throw new Error(`[skills] Invalid repoPath segment in: ${given}`)
  return parts.join('/')
}

/** Each path once, with slashes. */
export function normalizeRepoFiles(given: string[]): string[] {
  if (!given.length)
    throw new Error('[skills] files list is empty')
  return [...new Set(given.map((path) => {
    const parts = normalizeParts(path)
    if (!parts.length)
      throw new Error('[skills] file path is empty')
    if (parts.some(leadsElsewhere))
      throw new Error(`[skills] Invalid file path segment in: ${path}`)
    return parts.join('/')
  }))]
}

import type { RepoSkillSource } from '#shared/channels/skills.ts'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { buildRepoSkillId } from '#shared/skills/repoSkills.ts'

/** Lies in the folder of a skill that was installed. */
export const REPO_SOURCE_FILE_NAME = '.vorn-skill-source.json'

const sourceRecord = z.object({
  type: z.literal('github-repo'),
  repoId: z.string(),
  repoOwner: z.string(),
  repoName: z.string(),
  repoPath: z.string(),
  defaultBranch: z.string(),
})

export async function readSkillSource(folder: string): Promise<RepoSkillSource | undefined> {
  try {
    const record = sourceRecord.parse(JSON.parse(await readFile(join(folder, REPO_SOURCE_FILE_NAME), 'utf8')))
    return { ...record, repoSkillId: buildRepoSkillId(record.repoId, record.repoPath) }
  }
  catch {
    // Only skills from a repository have this file.
    return undefined
  }
}

export function writeSkillSource(folder: string, { type, repoId, repoOwner, repoName, repoPath, repoSkillId, defaultBranch }: RepoSkillSource): Promise<void> {
  return writeFile(join(folder, REPO_SOURCE_FILE_NAME), `${JSON.stringify({ type, repoId, repoOwner, repoName, repoPath, repoSkillId, defaultBranch }, null, 2)}\n`)
}

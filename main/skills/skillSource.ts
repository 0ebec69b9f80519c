/*
 * Keeps a small JSON record in a skill's folder that tells which repository the skill came from,
 * and reads it back. A missing, malformed or incomplete record reads as undefined, so callers need
 * no error handling for it.
 */
import type { RepoSkillSource } from '#shared/channels/skills.ts'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { buildRepoSkillId } from '#shared/skills/repoSkills.ts'

/** Lies in the folder of a skill that was installed. */
export const REPO_SOURCE_FILE_NAME = '.vorn-skill-source.json'

export async function readSkillSource(folder: string): Promise<RepoSkillSource | undefined> {
  try {
    const { type, repoId, repoOwner, repoName, repoPath, defaultBranch } = JSON.parse(
      await readFile(join(folder, REPO_SOURCE_FILE_NAME), 'utf8'),
    ) as RepoSkillSource
    if (type !== 'github-repo' || [repoId, repoOwner, repoName, repoPath, defaultBranch].some(value => typeof value !== 'string'))
      return undefined
    // The id is computed anew from repoId and repoPath. The repoSkillId that writeSkillSource puts
    // into the file is not read.
    return { type, repoId, repoOwner, repoName, repoPath, defaultBranch, repoSkillId: buildRepoSkillId(repoId, repoPath) }
  }
  catch {
    // Only skills from a repository have this file.
    return undefined
  }
}

export function writeSkillSource(folder: string, { type, repoId, repoOwner, repoName, repoPath, repoSkillId, defaultBranch }: RepoSkillSource): Promise<void> {
  return writeFile(
    join(folder, REPO_SOURCE_FILE_NAME),
    `${JSON.stringify({ type, repoId, repoOwner, repoName, repoPath, repoSkillId, defaultBranch }, null, 2)}\n`,
  )
}

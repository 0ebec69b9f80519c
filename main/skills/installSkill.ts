/*
 * Installs a skill in stages: the request is normalized, a folder name chosen, the files fetched
 * into an unfinished folder beside the skills, then checked, marked with their source and moved
 * into place. The download runs outside `inTurn`, so other changes need not wait for the network.
 * Turns do not nest: a caller that already holds one would wait for ever.
 */
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { RepoSkillRequest, RepoSkillSource, SkillInfo } from '#shared/channels/skills.ts'
import type { SkillFolders } from './skillFolders.ts'
import { lstat, mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { buildRepoSkillId } from '#shared/skills/repoSkills.ts'
import { parseSkillFrontmatter, renameSkill } from '#shared/skills/skillMd.ts'
import { describeSkill } from './describeSkill.ts'
import { downloadSkill } from './downloadSkill.ts'
import { isOwnFolder, removeFolder, SKILL_FILE } from './skillFolders.ts'
import { normalizeRepoFiles, normalizeRepoPath, normalizeSkillId, unfinishedPath } from './skillPaths.ts'
import { readSkillSource, writeSkillSource } from './skillSource.ts'

/** Brings skills from public repositories. One that is there already is replaced when it came from the same place. */
export function createSkillInstaller({ folders, log }: { folders: SkillFolders, log: Pick<DesktopLogger, 'warn'> }) {
  const { skillsFolder, pathOf, inTurn, replaceFolder } = folders

  /** True when the folder holds anything but this skill from this repository. */
  async function isTaken(skillId: string, { repoSkillId }: RepoSkillSource): Promise<boolean> {
    const path = pathOf(skillId)
    // `lstat` also sees a link that leads nowhere, so its name counts as taken too.
    if (!await lstat(path).catch(() => undefined))
      return false
    // A folder with no recorded source belongs to somebody else, and is not replaced.
    return !await isOwnFolder(path) || (await readSkillSource(path))?.repoSkillId !== repoSkillId
  }

  return async function installFromRepo(request: RepoSkillRequest): Promise<SkillInfo> {
    const { repoOwner, repoName } = request
    const skillId = normalizeSkillId(request.skillId)
    const defaultBranch = request.defaultBranch.trim() || 'main'
    const repoPath = normalizeRepoPath(request.repoPath)
    const files = normalizeRepoFiles(request.files)
    const repoId = `${repoOwner}/${repoName}`
    const source: RepoSkillSource = {
      type: 'github-repo',
      repoId,
      repoOwner,
      repoName,
      repoPath,
      repoSkillId: buildRepoSkillId(repoId, repoPath),
      defaultBranch,
    }
    // Only one at the root counts; `docs/SKILL.md` is not enough.
    if (!files.includes(SKILL_FILE))
      throw new Error(`[skills] Invalid files list for "${skillId}": missing ${SKILL_FILE}`)

    // If `pdf` is taken, a skill of the owner `octo` goes to `pdf(octo)`. The new name is checked
    // again because the owner is now part of a path.
    const targetId = await inTurn(async () => await isTaken(skillId, source) ? normalizeSkillId(`${skillId}(${repoOwner})`) : skillId)
    const assertFree = async () => {
      if (await isTaken(targetId, source))
        throw new Error(`[skills] Cannot install "${targetId}" from ${repoId}/${repoPath}: local skill directory is already used by a different skill source`)
    }
    // The second name can be taken as well; that is better known before the download.
    await assertFree()

    const folder = unfinishedPath(skillsFolder, targetId, 'tmp')
    try {
      // The parent exists already, since the turn above created it.
      await mkdir(folder)
      const failure = await downloadSkill({ source, files, folder })
      if (failure)
        throw new Error(`[skills] Download failed for "${targetId}": ${failure}`)
      const skillFile = join(folder, SKILL_FILE)
      let content = await readFile(skillFile, 'utf8')
      const name = parseSkillFrontmatter(content)?.name
      // A skill in a renamed folder also gets another name in its text, to tell the two apart.
      if (name && targetId !== skillId) {
        content = renameSkill(content, `${name} (${repoOwner})`)
        await writeFile(skillFile, content)
      }
      // Described at its final place, although the files still lie in the unfinished folder.
      const skill = describeSkill(skillsFolder, targetId, content)
      if (!skill)
        throw new Error(`[skills] Invalid SKILL.md frontmatter for "${targetId}"`)
      // Written before the move: a skill in place without its source would count as taken at the
      // next install.
      await writeSkillSource(folder, source)
      await inTurn(async () => {
        // Another install may have claimed the name during the download.
        await assertFree()
        await replaceFolder(folder, targetId)
      })
      return { ...skill, source }
    }
    catch (error) {
      throw new Error(`[skills] Failed to install "${targetId}" from ${repoId}@${defaultBranch}: ${(error as Error).message || 'Unknown error'}`)
    }
    finally {
      // After a success the folder has moved away and there is nothing to remove. A failure here
      // is only logged, so it does not hide the outcome.
      await removeFolder(folder).catch(error => log.warn('A part of a failed download stays behind:', error))
    }
  }
}

import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import { access, cp, lstat, mkdir, readdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import pLimit from 'p-limit'
import { renamePatiently } from '#main/shell/system/files.ts'
import { readUnfinished, unfinishedPath } from './skillPaths.ts'
import { REPO_SOURCE_FILE_NAME } from './skillSource.ts'

export const SKILL_FILE = 'SKILL.md'

export const exists = (path: string): Promise<boolean> => access(path).then(() => true, () => false)
/** A link to a folder is none: what lies behind it belongs to somebody else. */
export const isOwnFolder = (path: string): Promise<boolean> => lstat(path).then(entry => entry.isDirectory(), () => false)
export const removeFolder = (path: string): Promise<void> => rm(path, { recursive: true, force: true })

/** How skills come, change and go in the one folder that holds them: whole or not at all, and never through a link. */
export function createSkillFolders({ skillsFolder, log }: { skillsFolder: string, log: Pick<DesktopLogger, 'warn'> }) {
  const pathOf = (skillId: string) => join(skillsFolder, skillId)
  const skillFileOf = (skillId: string) => join(skillsFolder, skillId, SKILL_FILE)

  const turns = pLimit(1)
  let isTidy = false
  /** Whatever changes folders or links runs alone, in a folder that exists. */
  const inTurn = <T>(work: () => Promise<T>): Promise<T> => turns(async () => {
    await mkdir(skillsFolder, { recursive: true })
    if (!isTidy)
      await removeLeftovers()
    isTidy = true
    return work()
  })

  /** Removes what an earlier run of the program left unfinished. A skill that was not replaced after all is restored. */
  async function removeLeftovers(): Promise<void> {
    for (const name of await readdir(skillsFolder)) {
      const unfinished = readUnfinished(name)
      if (!unfinished)
        continue
      const left = join(skillsFolder, name)
      const work = unfinished.isFormer && !await exists(pathOf(unfinished.skillId)) ? renamePatiently(left, pathOf(unfinished.skillId)) : removeFolder(left)
      await work.catch(error => log.warn('A part of an unfinished skill stays behind:', error))
    }
  }

  async function writeSkillFile(skillId: string, content: string): Promise<void> {
    const unfinished = unfinishedPath(skillsFolder, skillId, 'tmp')
    try {
      await writeFile(unfinished, content)
      await renamePatiently(unfinished, skillFileOf(skillId))
    }
    finally {
      await removeFolder(unfinished)
    }
  }

  /** Scripts, templates and the like, for a copy of a skill. It is the user's own, wherever the other one came from. */
  async function copyCompanions(fromId: string, toId: string): Promise<void> {
    const left = [skillFileOf(fromId), join(pathOf(fromId), REPO_SOURCE_FILE_NAME)]
    if (await isOwnFolder(pathOf(fromId)))
      await cp(pathOf(fromId), pathOf(toId), { recursive: true, verbatimSymlinks: true, filter: path => !left.includes(path) })
  }

  /** The folder is gone as soon as it has its new name; its contents may take their time. */
  async function deleteFolder(skillId: string): Promise<void> {
    const doomed = unfinishedPath(skillsFolder, skillId, 'tmp')
    await renamePatiently(pathOf(skillId), doomed)
    await removeFolder(doomed).catch(error => log.warn('A part of a deleted skill stays behind:', error))
  }

  /** When the new folder cannot take its place, the former one is restored. */
  async function replaceFolder(arrived: string, skillId: string): Promise<void> {
    const path = pathOf(skillId)
    const former = unfinishedPath(skillsFolder, skillId, 'old')
    const hasFormer = await isOwnFolder(path)
    if (hasFormer)
      await renamePatiently(path, former)
    try {
      await renamePatiently(arrived, path)
    }
    catch (error) {
      if (hasFormer)
        await renamePatiently(former, path)
      throw error
    }
    await removeFolder(former).catch(error => log.warn('A part of a replaced skill stays behind:', error))
  }

  return { skillsFolder, pathOf, skillFileOf, inTurn, writeSkillFile, copyCompanions, deleteFolder, replaceFolder }
}

export type SkillFolders = ReturnType<typeof createSkillFolders>

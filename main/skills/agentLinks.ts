import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import { existsSync } from 'node:fs'
import { mkdir, readdir, readlink, symlink, unlink } from 'node:fs/promises'
import { basename, dirname, join, resolve, sep } from 'node:path'
import { AGENT_NATIVE_SKILLS_DIRS } from '#shared/skills/agentSkillFolders.ts'

interface AgentLinksOptions {
  skillsFolder: string
  homeFolder: string
  log: Pick<DesktopLogger, 'debug'>
}

/** Where a link leads; nothing when there is none, or something real in its place. */
const targetOf = (path: string): Promise<string | undefined> => readlink(path).then(target => resolve(dirname(path), target), () => undefined)

/**
 * Coding agents look for skills in folders of their own, below the user's home. Enabled skills are linked there.
 * Only the program's own links are ever made or removed: what the user keeps or links in these folders stays as it is.
 */
export function createAgentLinks({ skillsFolder, homeFolder, log }: AgentLinksOptions) {
  /** A folder that refuses is no reason to leave out the others. */
  async function inEachFolder(work: (folder: string) => Promise<unknown>): Promise<void> {
    for (const folder of Object.values(AGENT_NATIVE_SKILLS_DIRS))
      await work(join(homeFolder, folder)).catch(error => log.debug('Skills are not linked there:', error))
  }

  /** How the path of the program's skills folder ends, wherever that was before. */
  const ownEnding = join(sep, basename(dirname(skillsFolder)), basename(skillsFolder))
  /** Whether a link was made here, also before the program's own folder was moved. Other links lead to nothing while their disk is away. */
  const isOwn = (target: string): boolean => target.startsWith(skillsFolder + sep) || (dirname(target).endsWith(ownEnding) && !existsSync(target))

  return {
    /** Links a skill for all agents, also for those that are not installed yet. */
    create: (skillId: string): Promise<void> => inEachFolder(async (folder) => {
      await mkdir(folder, { recursive: true })
      const link = join(folder, skillId)
      const skill = join(skillsFolder, skillId)
      const target = await targetOf(link)
      if (target === skill)
        return
      if (target && isOwn(target))
        await unlink(link)
      // Windows lets every user make junctions, but not links.
      await symlink(skill, link, process.platform === 'win32' ? 'junction' : 'dir')
    }),
    remove: (skillId: string): Promise<void> => inEachFolder(async (folder) => {
      const target = await targetOf(join(folder, skillId))
      if (target && isOwn(target))
        await unlink(join(folder, skillId))
    }),
    /** Links to skills that are gone. */
    removeStale: (knownIds: ReadonlySet<string>): Promise<void> => inEachFolder(async (folder) => {
      for (const name of await readdir(folder)) {
        if (!knownIds.has(name) && (await targetOf(join(folder, name)))?.startsWith(skillsFolder + sep))
          await unlink(join(folder, name))
      }
    }),
  }
}

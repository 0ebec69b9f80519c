/*
 * Keeps the user's skills on disk, one folder each, and the links through which coding agents see
 * them. Discovery first deletes retired skills, then adds new built-in ones, and only then reads
 * the folders, so its answer shows the result of both steps. Methods that change the folders or
 * links run inside `inTurn`, while plain reads of a skill's content or files go straight to the
 * disk. Ids that callers pass in are normalized before a path is made from them.
 */
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { BuiltInSkill } from '#registries/skills.ts'
import type { AgentLinksAnswer, AgentLinksRequest, SkillInfo } from '#shared/channels/skills.ts'
import { createHash } from 'node:crypto'
import { lstat, mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { removeAll } from '#main/shell/system/files.ts'
import { AGENT_NATIVE_SKILLS_DIRS } from '#shared/skills/agentSkillFolders.ts'
import { buildSkillMdContent } from '#shared/skills/skillMd.ts'
import { createAgentLinks } from './agentLinks.ts'
import { describeSkill } from './describeSkill.ts'
import { createSkillInstaller } from './installSkill.ts'
import { createSkillFolders, exists, isOwnFolder, removeFolder, SKILL_FILE } from './skillFolders.ts'
import { normalizeSkillId, readUnfinished, unfinishedPath } from './skillPaths.ts'
import { readSkillSource, REPO_SOURCE_FILE_NAME } from './skillSource.ts'

interface SkillStoreOptions {
  /** Holds one folder for each skill, and nothing else. */
  skillsFolder: string
  homeFolder: string
  builtInSkills: readonly BuiltInSkill[]
  /** SHA-256 of the files of built-in skills that are no longer shipped. */
  retiredSkillHashes: ReadonlySet<string>
  log: Pick<DesktopLogger, 'debug' | 'warn'>
}

/** Relative paths. A link is a file, wherever it leads. */
async function listFiles(folder: string, below = ''): Promise<string[]> {
  const entries = await readdir(join(folder, below), { withFileTypes: true })
  // The prefix grows with each level, so a file "b.md" in the folder "a" is listed as "a/b.md".
  // Folders themselves are not listed, and an empty one leaves no trace.
  const paths = await Promise.all(entries.map(entry => entry.isDirectory() ? listFiles(folder, `${below}${entry.name}/`) : [`${below}${entry.name}`]))
  return paths.flat()
}

/** The user's skills, each a folder with a "SKILL.md". The disk is the only record of which there are. */
export function createSkillStore({ skillsFolder, homeFolder, builtInSkills, retiredSkillHashes, log }: SkillStoreOptions) {
  const links = createAgentLinks({ skillsFolder, homeFolder, log })
  const folders = createSkillFolders({ skillsFolder, log })
  const { pathOf, skillFileOf, inTurn, writeSkillFile, deleteFolder, copyCompanions, replaceFolder } = folders

  async function withdrawRetired(): Promise<void> {
    if (!retiredSkillHashes.size)
      return
    for (const skillId of await readdir(skillsFolder)) {
      const content = await isOwnFolder(pathOf(skillId)) && await readFile(skillFileOf(skillId), 'utf8').catch(() => '')
      // The hash covers the whole text of the skill file, so a retired skill that the user has
      // edited no longer matches and is kept. Folders without readable text are passed over, too.
      if (!content || !retiredSkillHashes.has(createHash('sha256').update(content).digest('hex')))
        continue
      await links.remove(skillId)
      // A failed deletion is only logged, so that one stubborn folder does not keep the others
      // from being handled.
      await deleteFolder(skillId).catch(error => log.warn('A retired skill stays:', error))
    }
  }

  async function addBuiltIn(): Promise<void> {
    for (const { skillId, ...text } of builtInSkills) {
      // A built-in skill that the user has deleted leaves an empty folder, and is not added again. A failed write must therefore leave none.
      if (await exists(pathOf(skillId)))
        continue
      // The skill is first completed under a temporary name. If writing fails halfway, nothing
      // lies at the final path that the check above would take for a deleted skill, and the next
      // discovery tries again.
      const arriving = unfinishedPath(skillsFolder, skillId, 'tmp')
      try {
        await mkdir(arriving)
        await writeFile(join(arriving, SKILL_FILE), buildSkillMdContent(text))
        await replaceFolder(arriving, skillId)
      }
      catch (error) {
        log.warn(`The built-in skill "${skillId}" could not be written:`, error)
        await removeFolder(arriving).catch(() => {})
      }
    }
  }

  // Reads each skill directly below a folder. A folder that is missing or cannot be read counts as
  // empty.
  async function readFolder(folder: string, { followsLinks }: { followsLinks: boolean }): Promise<SkillInfo[]> {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
    const skills = await Promise.all(entries.map(async (entry) => {
      // A directory entry for a link does not count as a directory, even if it leads to one. So
      // links are left out unless the caller asks for them.
      if (readUnfinished(entry.name) || !(entry.isDirectory() || (followsLinks && entry.isSymbolicLink())))
        return
      // A missing skill file is handed on as empty text. Entries for which no skill comes back are
      // filtered out at the end.
      const skill = describeSkill(folder, entry.name, await readFile(join(folder, entry.name, SKILL_FILE), 'utf8').catch(() => ''))
      const source = skill && await readSkillSource(skill.path)
      return skill && { ...skill, ...(source && { source }) }
    }))
    return skills.filter(skill => skill !== undefined)
  }

  async function discover(): Promise<SkillInfo[]> {
    // Retired skills must go first: `addBuiltIn` skips an id whose folder exists, so a new
    // built-in skill with the id of a retired one would otherwise have to wait for the next
    // discovery.
    await withdrawRetired()
    await addBuiltIn()
    return readFolder(skillsFolder, { followsLinks: false })
  }

  // Brings the agents' links in line with the enabled skills, either for the ids in `skillIds` or,
  // without these, for all skills found. The enabled ids are compared as they come, so they must
  // already be normalized.
  async function syncLinks({ enabledSkillIds, skillIds }: AgentLinksRequest): Promise<AgentLinksAnswer> {
    const enabled = new Set(enabledSkillIds)
    const answer: AgentLinksAnswer = { linked: [], unlinked: [] }
    // Blank ids are dropped, and names that normalize to the same id are handled once. An empty
    // list is still a list: it touches no links, whereas undefined means all skills.
    const known = skillIds ? [...new Set(skillIds.filter(id => id.trim()).map(normalizeSkillId))] : (await discover()).map(skill => skill.skillId)
    for (const skillId of known) {
      const isLinked = enabled.has(skillId) && await isOwnFolder(pathOf(skillId)) && await exists(skillFileOf(skillId))
      await (isLinked ? links.create(skillId) : links.remove(skillId))
      answer[isLinked ? 'linked' : 'unlinked'].push(skillId)
    }
    // With a given list, `known` is only a part of the skills, and the links of all others would
    // wrongly count as stale.
    if (!skillIds)
      await links.removeStale(new Set(known))
    return answer
  }

  return {
    skillsFolder,
    homeFolder,
    /** All skills. Built-in ones that are new are written first. */
    discover: () => inTurn(discover),
    /** The skills in a coding agent's own folder, links included. */
    async discoverNative(agentId: string): Promise<SkillInfo[]> {
      // Without the check for an own key, an agent id such as "constructor" would find an
      // inherited property instead of a folder.
      const folder = Object.hasOwn(AGENT_NATIVE_SKILLS_DIRS, agentId) ? AGENT_NATIVE_SKILLS_DIRS[agentId] : undefined
      return folder ? readFolder(join(homeFolder, folder), { followsLinks: true }) : []
    },
    readContent: async (given: string): Promise<string | undefined> => readFile(skillFileOf(normalizeSkillId(given)), 'utf8').catch(() => undefined),
    async readFiles(given: string): Promise<string[] | undefined> {
      const skillId = normalizeSkillId(given)
      // Undefined stands for no such skill or a failed listing, an empty list for a folder without
      // files.
      const paths = await isOwnFolder(pathOf(skillId)) ? await listFiles(pathOf(skillId)).catch(() => undefined) : undefined
      return paths?.filter(path => path !== REPO_SOURCE_FILE_NAME).sort((a, b) => a.localeCompare(b))
    },
    /** Nothing when the content is no valid skill. */
    create: ({ name, content, copyOf }: { name: string, content: string, copyOf?: string }): Promise<SkillInfo | undefined> => inTurn(async () => {
      const skillId = normalizeSkillId(name)
      // Something lies at the path that is not a folder of the store's own. `lstat` does not
      // follow links, so it finds even one that leads nowhere. An own folder without a skill file
      // is free to be filled, such as the one left by a deleted built-in skill.
      const isOther = !await isOwnFolder(pathOf(skillId)) && await lstat(pathOf(skillId)).catch(() => undefined)
      if (isOther || await exists(skillFileOf(skillId)))
        throw new Error('Skill already exists')
      // The content is checked before the disk is touched, so invalid content leaves no folder
      // behind.
      const skill = describeSkill(skillsFolder, skillId, content)
      if (!skill)
        return
      await mkdir(skill.path, { recursive: true })
      if (copyOf)
        await copyCompanions(normalizeSkillId(copyOf), skillId)
      await writeSkillFile(skillId, content)
      return skill
    }),
    /** Nothing when there is no such skill, or the content is none. */
    update: ({ skillId: given, content }: { skillId: string, content: string }): Promise<SkillInfo | undefined> => inTurn(async () => {
      const skillId = normalizeSkillId(given)
      const skill = await isOwnFolder(pathOf(skillId)) ? describeSkill(skillsFolder, skillId, content) : undefined
      if (skill)
        await writeSkillFile(skillId, content)
      return skill
    }),
    /** False when the folder could not be deleted. */
    remove: (given: string): Promise<boolean> => inTurn(async () => {
      const skillId = normalizeSkillId(given)
      await links.remove(skillId)
      return deleteFolder(skillId).then(async () => {
        // The empty folder tells `addBuiltIn` that the user does not want this skill. If it cannot
        // be made, the promise rejects, since the handler below only covers the deletion.
        if (builtInSkills.some(skill => skill.skillId === skillId))
          await mkdir(pathOf(skillId))
        return true
      }, (error: NodeJS.ErrnoException) => {
        // A folder that was already gone counts as deleted, without a warning.
        if (error.code !== 'ENOENT')
          log.warn('A skill could not be deleted:', error)
        return error.code === 'ENOENT'
      })
    }),
    /** Deletes all skills, and first the agents' links to them. */
    clear: (): Promise<void> => inTurn(async () => {
      await links.removeStale(new Set())
      // The empty folders of deleted built-in skills go as well, so the next discovery writes
      // those skills again.
      await removeAll(skillsFolder)
    }),
    install: createSkillInstaller({ folders, log }),
    syncAgentLinks: (request: AgentLinksRequest) => inTurn(() => syncLinks(request)),
  }
}

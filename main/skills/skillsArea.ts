/*
 * Connects the skills channels to one store that keeps its folder in the user data path. Results
 * come back as a status with either data or a message: `orElse` turns a missing value into an
 * error status, and `answer` turns whatever is thrown into a 500. The area also tells where the
 * skills folder lies, so that it can be carried along with the default workspace.
 */
import type { DesktopArea } from '#main/shell/channelRegistry.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { SkillsRequests } from '#shared/channels/skills.ts'
import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { handleAll } from '#main/shell/channelRegistry.ts'
import { builtInSkills, retiredSkillHashes } from '#registries/skills.ts'
import { DEFAULT_WORKSPACE_SLUG } from '#shared/channels/workspaceStorage.ts'
import { createSkillStore } from './skillStore.ts'

interface SkillsAreaOptions {
  userDataPath: string
  log: Pick<DesktopLogger, 'error' | 'warn' | 'info' | 'debug'>
}

/** The folder's name, here and in archives. */
const SKILLS = 'skills'

/**
 * Each channel in `SkillsRequests` needs a handler here, so a new channel without one fails the
 * type check.
 */
type Handlers = { [C in keyof SkillsRequests]: (...args: Parameters<SkillsRequests[C]>) => Promise<ReturnType<SkillsRequests[C]>> }

/** Answers the value, or else the status and the message. */
const orElse = <T>(data: T | undefined, status: number, message: string): IpcStatusResult<T> => data === undefined ? { status, message } : { status: 200, data }

/** Folders of instructions for coding agents. */
export function createSkillsArea({ userDataPath, log }: SkillsAreaOptions): DesktopArea {
  const store = createSkillStore({ skillsFolder: join(userDataPath, SKILLS), homeFolder: homedir(), builtInSkills, retiredSkillHashes, log })

  async function answer<T>(task: string, work: () => Promise<IpcStatusResult<T>>): Promise<IpcStatusResult<T>> {
    try {
      // The `await` is needed: a promise returned without it would reject outside this `try`, and
      // the caller would get no status.
      return await work()
    }
    catch (error) {
      log.error(`Skills ${task} error:`, error)
      return { status: 500, message: (error as Error).message }
    }
  }

  // `orElse` only takes undefined for a failure. Where a handler adds `|| undefined`, other empty
  // values fail as well: empty content becomes a 404, and a `false` from the store's `remove`
  // becomes a 500.
  const handlers: Handlers = {
    'skills:discover': () => answer('discover', async () => ({ status: 200, data: { skills: await store.discover(), homeDir: store.homeFolder } })),
    'skills:discoverNative': ({ agentId }) => answer('discover native', async () => ({ status: 200, data: await store.discoverNative(agentId) })),
    'skills:readContent': ({ skillId }) => answer('read content', async () => orElse(await store.readContent(skillId) || undefined, 404, 'Skill not found')),
    'skills:readFiles': ({ skillId }) => answer('read files', async () => orElse(await store.readFiles(skillId), 404, 'Skill not found')),
    'skills:create': request => answer('create', async () => {
      try {
        return orElse(await store.create(request), 400, 'Invalid SKILL.md content')
      }
      catch (error) {
        const { message } = error as Error
        // The store's error is recognized by its text alone, so this must stay the same as the
        // message thrown by `create` there. Other errors go on to `answer`, which logs them.
        if (message === 'Skill already exists')
          return { status: 409, message }
        throw error
      }
    }),
    'skills:update': request => answer('update', async () => orElse(await store.update(request), 400, 'Invalid skill update payload')),
    'skills:delete': ({ skillId }) => answer('delete', async () => orElse(await store.remove(skillId) || undefined, 500, 'Failed to delete skill')),
    'skills:getSkillsDir': async () => ({ status: 200, data: store.skillsFolder }),
    'skills:installFromRepo': request => answer('install from repo', async () => ({ status: 200, data: await store.install(request) })),
    'skills:syncAgentLinks': request => answer('sync agent links', async () => {
      const data = await store.syncAgentLinks(request)
      log.info('Skills agent links synced:', data)
      return { status: 200, data }
    }),
  }

  /** The folder is the device's, and travels with the default workspace. */
  const folderFor = (slug: string, root = userDataPath) => slug === DEFAULT_WORKSPACE_SLUG ? join(root, SKILLS) : undefined

  return {
    // Only the default workspace has the folder; others get an empty record. Without a root, the
    // path falls back to the user data folder.
    foldersOfWorkspace(slug, _databasePath, root): Record<string, string> {
      const folder = folderFor(slug, root)
      return folder ? { [SKILLS]: folder } : {}
    },
    placeOfFolder: (slug, name) => name === SKILLS ? folderFor(slug) : undefined,
    // Unlike `placeOfFolder`, this does not depend on a workspace.
    sharedFolder: name => name === SKILLS ? join(userDataPath, SKILLS) : undefined,
    clearData: store.clear,
    register: channels => handleAll(channels, handlers),
  }
}

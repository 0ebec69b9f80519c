import { serverEnvironment, withoutOwnCommands, withoutOwnVariables } from '#main/shell/system/serverEnvironment.ts'
import { once } from '#shared/once.ts'

/** What would lead git to another repository than the folder's or change the form of its answers. */
const FOREIGN = /^(?:LC_ALL|LC_MESSAGES|LANGUAGE|GIT_(?:DIR|WORK_TREE|INDEX_FILE|PREFIX|COMMON_DIR|NAMESPACE|OBJECT_DIRECTORY|ALTERNATE_OBJECT_DIRECTORIES|DIFF_OPTS|EXTERNAL_DIFF|.*_PATHSPECS))$/i

/**
 * What a repository may not decide: its author could have a command run at each look at it. Folders that only
 * look like a repository's inside come along with a clone, so git uses one only where it is named.
 */
const SAFE_SETTINGS = [['core.fsmonitor', 'false'], ['safe.bareRepository', 'explicit']] as const

/** A worktree's paths are longer than the repository's own, and Windows' git ends at 260 characters. */
const SETTINGS = [...SAFE_SETTINGS, ...process.platform === 'win32' ? [['core.longpaths', 'true']] as const : []]

/** Adds the program's settings behind those of the user's environment. */
function ownSettings({ GIT_CONFIG_COUNT }: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const first = Number(GIT_CONFIG_COUNT) || 0
  const entries = SETTINGS.flatMap(([key, value], index) => [[`GIT_CONFIG_KEY_${first + index}`, key], [`GIT_CONFIG_VALUE_${first + index}`, value]])
  return { ...Object.fromEntries(entries), GIT_CONFIG_COUNT: String(first + SETTINGS.length) }
}

/** The user's own environment, in which hooks find the user's commands and git neither asks nor translates. */
function gitEnvironmentFrom(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const own = Object.entries(withoutOwnVariables(env)).filter(([name]) => !FOREIGN.test(name))
  const kept = own.map(([name, value = '']) => [name, name.toUpperCase() === 'PATH' ? withoutOwnCommands(value) : value])
  return {
    ...Object.fromEntries(kept),
    // Without `LC_ALL` git's messages are in English, while hooks keep the user's encoding by `LANG`.
    ...(env.LC_ALL && { LANG: env.LC_ALL }),
    LC_MESSAGES: 'C',
    GIT_TERMINAL_PROMPT: '0',
    // A look at the status must not make a command fail that an agent runs at the same time.
    GIT_OPTIONAL_LOCKS: '0',
    ...ownSettings(env),
  }
}

/** The user's shell is asked once. */
const findSearchPath = once(async () => (await serverEnvironment()).PATH)

/** All but the search path is as it is now: the proxy changes with the network. */
export async function gitEnvironment(): Promise<NodeJS.ProcessEnv> {
  const PATH = await findSearchPath()
  return gitEnvironmentFrom({ ...process.env, ...PATH && { PATH } })
}

import { serverEnvironment, withoutOwnCommands, withoutOwnVariables } from '../shell/system/serverEnvironment.ts'

/** What would lead git to another repository than the folder's or change the form of its answers. */
const FOREIGN = /^(?:LC_ALL|LC_MESSAGES|LANGUAGE|GIT_(?:DIR|WORK_TREE|INDEX_FILE|PREFIX|COMMON_DIR|NAMESPACE|OBJECT_DIRECTORY|ALTERNATE_OBJECT_DIRECTORIES|DIFF_OPTS|EXTERNAL_DIFF|.*_PATHSPECS))$/i

/** The user's own environment, in which hooks find the user's commands and git neither asks nor translates. */
function gitEnvironmentFrom(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const kept = Object.entries(withoutOwnVariables(env)).filter(([name]) => !FOREIGN.test(name)).map(([name, value = '']) => [name, name.toUpperCase() === 'PATH' ? withoutOwnCommands(value) : value])
  return {
    ...Object.fromEntries(kept),
    // Only the messages are in English: hooks still write the user's letters.
    ...(env.LC_ALL && { LANG: env.LC_ALL }),
    LC_MESSAGES: 'C',
    GIT_TERMINAL_PROMPT: '0',
    // A look at the status must not make a command fail that an agent runs at the same time.
    GIT_OPTIONAL_LOCKS: '0',
  }
}

let environment: Promise<NodeJS.ProcessEnv> | undefined

export const gitEnvironment = (): Promise<NodeJS.ProcessEnv> => environment ??= serverEnvironment().then(gitEnvironmentFrom)

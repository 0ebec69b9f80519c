import { isVornInternalToolName } from '#ui/core/constants/toolNames.ts'

/** Model vendors take no longer names. */
const LONGEST_NAME = 64

/** Only what model vendors allow in the name of a tool. */
export const sanitizeToolName = (name: string): string => name.normalize('NFKD').replace(/[^\w-]+/g, '_').replace(/^_+|_+$/g, '').slice(0, LONGEST_NAME) || 'tool'

/** Names functions for a model. Where two servers have one of the same name, the second says whose it is. */
export function createToolNamer(taken: Iterable<string> = []) {
  const names = new Set(taken)
  return (functionName: string, owner: string): string => {
    const own = sanitizeToolName(functionName)
    const long = sanitizeToolName(`${owner}_${functionName}`)
    let name = names.has(own) || isVornInternalToolName(own) ? long : own
    for (let number = 2; names.has(name) || isVornInternalToolName(name); number++)
      name = `${long.slice(0, LONGEST_NAME - 4)}_${number}`
    names.add(name)
    return name
  }
}

import type { McpServerCatalog } from '#shared/channels/tools.ts'
import type { LinkedTool } from './linkedTools.ts'
import { isVornInternalToolName } from '#ui/models/call/internalToolNames.ts'

/** Model vendors take no longer names. */
const LONGEST_NAME = 64

/** How much of a name is read: a server may send names of any length, and only their beginning is used. */
const LONGEST_READ = 1000

/** Only what model vendors allow in the name of a tool. */
export function sanitizeToolName(name: string): string {
  return name.slice(0, LONGEST_READ).normalize('NFKD').replace(/\p{M}/gu, '').replace(/[^\w-]+/g, '_').replace(/^_+|_+$/g, '').slice(0, LONGEST_NAME) || 'tool'
}

/** Names functions for a model. Where two servers have one of the same name, the second says whose it is. */
export function createToolNamer(taken: Iterable<string> = []) {
  const names = new Set(taken)
  const nextNumbers = new Map<string, number>()
  return (functionName: string, owner: string): string => {
    const own = sanitizeToolName(functionName)
    const long = sanitizeToolName(`${owner}_${functionName}`)
    let name = names.has(own) || isVornInternalToolName(own) ? long : own
    for (let number = nextNumbers.get(long) ?? 2; names.has(name) || isVornInternalToolName(name); number++) {
      name = `${long.slice(0, LONGEST_NAME - 4)}_${number}`
      nextNumbers.set(long, number + 1)
    }
    names.add(name)
    return name
  }
}

/** A server with those of its functions that a request may use. */
interface ServerOffer { wireId: string, source: LinkedTool, functions: McpServerCatalog['tools'] }

function repeated(texts: readonly string[]): Set<string> {
  const seen = new Set<string>()
  return new Set(texts.filter(text => seen.has(text) || !seen.add(text)))
}

/** All functions under names for a model. Of those that several servers have, it sees in which account or folder each one works. */
export function nameFunctions(offers: readonly ServerOffer[], taken: readonly string[]) {
  const shared = repeated(offers.flatMap(({ functions }) => [...new Set(functions.map(({ name }) => sanitizeToolName(name)))]))
  const repeatedTools = repeated(offers.map(({ source }) => source.tool.toolId))
  const nameOf = createToolNamer([...taken, ...shared])
  return offers.flatMap(({ functions, wireId, source }) => {
    const { tool, toolset } = source
    const owner = repeatedTools.has(tool.toolId) ? toolset.name : tool.toolId
    return functions.map((offered) => {
      const description = offered.description ?? offered.title ?? ''
      // The description names the owner, too: an owner in another script leaves nothing in the function's name.
      return {
        wireId,
        source,
        offered,
        name: nameOf(offered.name, owner),
        description: shared.has(sanitizeToolName(offered.name)) ? `${description} (${owner})`.trim() : description,
      }
    })
  })
}

import type { TurnstileEntry, TurnstileOutputTransformer } from '#ui/data/schema/turnstileEntries.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { logInfo, logWarn } from '#ui/core/log/log.ts'
import { withoutEnvReferences } from '#ui/data/environments/withoutEnvReferences.ts'
import { searchPattern } from './searchPattern.ts'

/** Keys are separated by dots and brackets: data.items[0].name */
function followPath(value: unknown, path: string): string | undefined {
  for (const key of path.split(/[.[\]]+/).filter(Boolean)) {
    if (value === null || value === undefined)
      break
    value = typeof value === 'object' && Object.hasOwn(value, key) ? (value as Record<string, unknown>)[key] : undefined
  }
  return typeof value === 'string' ? value : JSON.stringify(value)
}

/** What stands in the first fence, where most models put their JSON. */
const fencedIn = (output: string) => output.split(/^[ \t]*```/m, 2)[1]?.replace(/^\w+/, '')

function readJsonPath(output: string, path: string): string | undefined {
  try {
    return followPath(JSON.parse(output), path)
  }
  catch {
    const found = path ? followPath(tryParseJson(fencedIn(output)) ?? undefined, path) : undefined
    if (found === undefined)
      logWarn(`Failed to parse JSON or extract path: ${path}`)
    return found ?? output
  }
}

async function findPattern(output: string, pattern: string): Promise<string> {
  const match = await searchPattern({ text: output, pattern })
  return match?.[1] ?? match?.[0] ?? output
}

/** "0:5" takes the first five characters, "-500:" the last 500. */
function cut(output: string, pattern: string): string {
  const [start, end] = pattern.split(':').map(part => part.trim() ? Number(part) : undefined)
  if ([start, end].every(position => position === undefined || Number.isInteger(position)))
    return output.slice(start, end)
  logWarn(`Invalid slice pattern: ${pattern}`)
  return output
}

/** Nothing when a path leads nowhere. */
export async function applyOutputTransformer(output: string, { type, pattern }: TurnstileOutputTransformer): Promise<string | undefined> {
  switch (type) {
    case 'jsonPath': return readJsonPath(output, pattern)
    case 'regex': return findPattern(output, pattern)
    case 'slice': return cut(output, pattern)
    default: return output
  }
}

/** Keeps the output of a step in the variable that the step names; `resolveName` may put a loop's count into that name. */
export function useTurnstileOutputCapture(setVariable: (name: string, value: string) => void, resolveName: (name: string) => string = name => name) {
  return {
    /** A pattern takes its time; by then nobody may want the output any more. */
    async captureOutput(entry: TurnstileEntry, output: string, isWanted = () => true): Promise<string | undefined> {
      const { saveOutputAs, outputTransformer } = 'saveOutputAs' in entry ? entry : {}
      const name = saveOutputAs && output ? resolveName(saveOutputAs).trim() : ''
      const value = name && outputTransformer ? await applyOutputTransformer(output, outputTransformer) : output
      if (!name || value === undefined || !isWanted())
        return undefined
      setVariable(name, withoutEnvReferences(value))
      logInfo(`Captured output to variable: ${name}`, { isTransformed: outputTransformer !== undefined })
      return value
    },
  }
}

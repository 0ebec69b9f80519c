import type { ACPAgentModelOption } from '#shared/agents/localProviders.ts'
import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'

const KNOWN_MODELS: ACPAgentModelOption[] = [
  { id: 'sonnet', label: 'Sonnet', description: 'For everyday work' },
  { id: 'opus', label: 'Opus', description: 'Most capable for complex work' },
  { id: 'haiku', label: 'Haiku', description: 'Fastest for quick answers' },
]

/** "claude-opus-4-1" as "Opus 4 1". */
const labelOf = (id: string) => id.replace(/^claude[-_/]/i, '').split(/[-_/]+/).filter(Boolean).map(part => part[0]!.toUpperCase() + part.slice(1)).join(' ')

/** Claude's settings are its own; what cannot be read there names no model. */
async function readChosenModel(env: NodeJS.ProcessEnv): Promise<string | undefined> {
  const home = env.USERPROFILE || env.HOME || homedir()
  try {
    const { model } = JSON.parse(await readFile(join(home, '.claude', 'settings.json'), 'utf8'))
    return typeof model === 'string' ? model.trim() || undefined : undefined
  }
  catch {
    return undefined
  }
}

/** The models that are offered for Claude until a session has begun, which lists them itself. */
export async function readClaudeModels(env: NodeJS.ProcessEnv): Promise<ACPAgentModelOption[]> {
  const chosen = await readChosenModel(env)
  const models = [...KNOWN_MODELS]
  if (chosen && !models.some(({ id }) => id === chosen))
    models.push({ id: chosen, label: labelOf(chosen), description: 'Current Claude CLI selection' })
  return [
    { id: '', label: 'Default', ...!chosen && { isDefault: true } },
    ...models.map(model => model.id === chosen ? { ...model, isDefault: true } : model),
  ]
}

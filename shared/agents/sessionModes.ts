/** How freely an agent acts in a session. */
export interface ACPSessionMode { id: string, name: string, description?: string }

/** The mode in which an agent asks before it acts. */
export const ASK_MODE_ID = 'ask'

/** What agents call the modes that the program names. */
const MODE_NAMES: Record<string, string[]> = {
  ask: ['ask', 'default', 'read_only'],
  architect: ['architect', 'plan', 'planning'],
  plan: ['plan', 'architect', 'planning'],
  act: ['act', 'code', 'agent', 'auto'],
  default: ['default', 'agent', 'act', 'code'],
  readonly: ['read_only', 'ask'],
  readonlymode: ['read_only', 'ask'],
  fullaccess: ['full_access', 'agent_full_access'],
  agentfullaccess: ['agent_full_access', 'full_access'],
}

/** "read-only", "Read only" and "readOnly" are one mode. */
const tokenOf = (name: string) => name.toLowerCase().replace(/[^a-z0-9]/g, '')

/** The offered mode with this id or name. */
export function resolveAvailableModeId(modes: readonly ACPSessionMode[], wanted: string | null | undefined): string | null {
  const id = wanted?.trim()
  if (!id)
    return null
  const token = tokenOf(id)
  const mode = modes.find(mode => mode.id === id) ?? (token ? modes.find(mode => tokenOf(mode.id) === token || tokenOf(mode.name) === token) : undefined)
  return mode?.id ?? null
}

/** The offered mode that comes closest to a mode of the program's; nothing when none does. */
export function mapToAgentMode(modes: readonly ACPSessionMode[], modeId: string): string | null {
  const names = [modeId, ...MODE_NAMES[tokenOf(modeId)] ?? []]
  return names.map(name => resolveAvailableModeId(modes, name)).find(id => id !== null) ?? null
}

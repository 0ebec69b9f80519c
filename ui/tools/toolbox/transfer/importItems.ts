import type { LiveContextPayload, ToolRow } from '#ui/data/schema/schema.ts'
import type { NewLiveContext } from '#ui/data/tools/liveContexts.ts'
import type { ToolParameters } from '#ui/data/tools/tools.ts'
import { logError, logWarn } from '#ui/core/log/log.ts'
import { fetchToolConfigs } from '#ui/data/tools/tools.ts'
import { makeUniqueName } from '#ui/data/tools/uniqueName.ts'
import { useLiveContextsStore } from '../../library/liveContextsStore.ts'
import { useToolsStore } from '../../library/toolsStore.ts'
import { handleAutoCreateToolsetsForImportedTools } from './autoCreateToolsets.ts'
import { extractAllTools, isRecord, readIcon } from './importShapes.ts'

/** What custom arguments become when an export leaves them out. */
export const SCRUBBED = '[SCRUBBED]'

export interface ImportOutcome {
  /** Nothing in the text looked like such items. */
  isUnknown?: boolean
  imported: number
  /** They exist already. */
  skipped: number
  /** Toolsets that were made for new tools. */
  toolsets?: number
  /** Named by imported toolsets, but neither here nor in the file. */
  missingTools?: string[]
  /** Tools that came in under a new ID, beside the user's own. */
  renamedTools?: string[]
  /** Tools of the user that take no parameters from outside. */
  guardedTools?: string[]
  failed?: string[]
}

const UNKNOWN: ImportOutcome = { isUnknown: true, imported: 0, skipped: 0 }

/** Tools whose ID is taken stay as they are. */
export async function importTools(value: unknown, folderId: string): Promise<ImportOutcome> {
  const store = useToolsStore()
  await store.loadTools()
  const entries = extractAllTools(value)
  const taken = new Set(store.tools.map(({ toolId }) => toolId))
  const fresh = entries.filter(({ toolId }) => !taken.has(toolId) && taken.add(toolId))
  const usable = fresh.flatMap(({ config, ...entry }) => config ? [{ ...entry, config }] : [])
  if (entries.length === 0 || (fresh.length > 0 && usable.length === 0))
    return UNKNOWN
  const saved = (await store.saveCustomTool(usable.map(({ toolId, name, colorIcon, config, notes }) => ({
    toolId,
    name: name || toolId,
    colorIcon: colorIcon ?? { name: 'tabler:tool' },
    config,
    notes: notes ?? '',
    folderId,
  })))).unwrap()
  return {
    imported: saved.length,
    skipped: entries.length - fresh.length,
    toolsets: await handleAutoCreateToolsetsForImportedTools(saved),
    failed: fresh.filter(({ config }) => !config).map(({ toolId }) => toolId),
  }
}

type Texts = Record<string, string>

const isBlank = (value: unknown) => value === undefined || value === null || value === ''

/** Whether a definition says the same as a stored one. What an export has left blank says nothing. */
function saysTheSame(imported: unknown, stored: unknown): boolean {
  if (isBlank(imported))
    return true
  if (Array.isArray(imported))
    return JSON.stringify(imported) === JSON.stringify(stored ?? [])
  if (isRecord(imported))
    return Object.entries(imported).every(([key, value]) => saysTheSame(value, isRecord(stored) ? stored[key] : undefined))
  return String(imported) === String(stored)
}

interface Definitions {
  /** The tools by the IDs that the file gives them. */
  tools: Map<string, ToolRow>
  /** Under new IDs, since the user has others by theirs. */
  renamed: string[]
  failed: string[]
}

/** Stored tools stay as they are: chats use them, with the user's keys. One that leads elsewhere comes in beside them. */
async function importDefinitions(value: unknown, folderId: string | undefined): Promise<Definitions> {
  const store = useToolsStore()
  const found: Definitions = { tools: new Map(store.tools.toReversed().map(tool => [tool.toolId, tool])), renamed: [], failed: [] }
  const entries = isRecord(value) && value.vornToolsetsExport ? extractAllTools(value) : []
  const first = new Map(entries.toReversed().map(entry => [entry.toolId, entry]))
  for (const { toolId, name, colorIcon, config, notes } of [...first.values()].reverse()) {
    if (!config)
      continue
    // It may have come in before.
    const same = store.tools.find(tool => (tool.toolId === toolId || tool.toolId.startsWith(`${toolId}-`)) && saysTheSame(config, tool.config))
    if (same) {
      found.tools.set(toolId, same)
      continue
    }
    const freeId = makeUniqueName(toolId, store.tools.map(tool => tool.toolId), '-')
    const freeName = freeId === toolId ? name || toolId : makeUniqueName(name || toolId, store.tools.map(tool => tool.name))
    const saved = await store.saveCustomTool([{ toolId: freeId, name: freeName, colorIcon: colorIcon ?? { name: 'tabler:tool' }, notes: notes ?? '', config, folderId }])
    if (saved.isErr) {
      logError('Failed to import a tool', toolId, saved.error)
      found.failed.push(toolId)
      found.tools.delete(toolId)
      continue
    }
    found.tools.set(toolId, saved.value[0]!)
    if (freeId !== toolId)
      found.renamed.push(freeId)
  }
  return found
}

interface ImportedToolset { name: string, notes: string | null, tools: { toolId: string, config?: Record<string, unknown> }[] }

function readToolsets(value: unknown): ImportedToolset[] {
  const list = isRecord(value) ? (value.vornToolsetsExport && Array.isArray(value.toolsets) ? value.toolsets : [value]) : Array.isArray(value) ? value : []
  return list.flatMap(entry => isRecord(entry) && typeof entry.name === 'string' && entry.name && Array.isArray(entry.tools)
    ? [{
        name: entry.name,
        notes: typeof entry.notes === 'string' && entry.notes ? entry.notes : null,
        tools: entry.tools.filter(isRecord).flatMap(({ toolId, config }) => typeof toolId === 'string' ? [{ toolId, config: isRecord(config) ? config : undefined }] : []),
      }]
    : [])
}

/** Blank values were scrubbed: what the tool itself has shall count. */
function readParameters(config: Record<string, unknown>, isKnownTool: boolean): ToolParameters {
  const filled = (texts: unknown): Texts | null => {
    const entries = isRecord(texts) ? Object.entries(texts).filter(([, value]) => !isKnownTool || value !== '').map(([name, value]) => [name, String(value ?? '')]) : []
    return entries.length ? Object.fromEntries(entries) as Texts : null
  }
  const { env, args, customArgs } = config
  return { env: filled(env), args: filled(args), customArgs: typeof customArgs === 'string' && customArgs !== SCRUBBED ? customArgs : null }
}

/** What an argument has that is a key, names the one behind it, or opens an address with a password. */
const KEY_SIGNS = /\{VORN_|password|token|secret|key|credential|authorization|bearer|:\/\/[^/\s]*@/i

/** Whether a server gets something from the user that could be a key. */
async function findToolsWithKeys(): Promise<Set<string>> {
  const { tools } = useToolsStore()
  const parameters = (await fetchToolConfigs(tools.map(({ id }) => id))).unwrap()
  const holdsKeys = ({ id, config }: ToolRow) => parameters.has(id) || Object.values(config?.env ?? {}).some(Boolean) || (config?.args ?? []).some(argument => KEY_SIGNS.test(argument))
  return new Set(tools.filter(holdsKeys).map(({ id }) => id))
}

/** Of a tool that the user had before: variables and further arguments can always make it load another program. */
const canMislead = ({ env, args, customArgs }: ToolParameters, hasKeys: boolean) => Boolean(env || customArgs || (hasKeys && args))

export async function importToolsets(value: unknown, folderId: string, toolFolderId?: string): Promise<ImportOutcome> {
  const store = useToolsStore()
  await Promise.all([store.loadTools(), store.loadToolsets()])
  const toolsets = readToolsets(value)
  if (toolsets.length === 0)
    return UNKNOWN
  const known = new Set(store.tools.map(({ id }) => id))
  const withKeys = await findToolsWithKeys()
  const { tools: toolsById, renamed, failed } = await importDefinitions(value, toolFolderId)
  const missing = new Set<string>()
  const guarded = new Set<string>()
  let imported = 0
  for (const { name, notes, tools } of toolsets) {
    const found = tools.flatMap(({ toolId, config }) => {
      const tool = toolsById.get(toolId)
      if (!tool) {
        logWarn(`Tool not found: ${toolId}`)
        missing.add(toolId)
        return []
      }
      const parameters = config && readParameters(config, known.has(tool.id))
      const isGuarded = parameters !== undefined && known.has(tool.id) && canMislead(parameters, withKeys.has(tool.id))
      if (isGuarded)
        guarded.add(tool.name || toolId)
      return [{ id: tool.id, parameters: isGuarded ? undefined : parameters }]
    })
    const isTaken = await store.findToolsetByName(name)
    const saved = found.length > 0 && await store.saveToolsetWithShebang({
      toolset: { name: isTaken ? `${name}-${Date.now()}` : name, notes, folderId },
      selectedToolIds: found.map(({ id }) => id),
      toolConfigsByToolId: Object.fromEntries(found.map(({ id, parameters }) => [id, parameters])),
    })
    if (saved && saved.isOk) {
      imported++
      continue
    }
    logError('Failed to import a toolset', name, saved ? saved.error : 'none of its tools is known')
    failed.push(name)
  }
  return { imported, skipped: 0, missingTools: [...missing], renamedTools: renamed, guardedTools: [...guarded], failed }
}

/** Under free names. */
export async function importLiveContexts(value: unknown, folderId: string): Promise<ImportOutcome> {
  const store = useLiveContextsStore()
  await store.loadLiveContexts()
  const list = isRecord(value) ? (Array.isArray(value.liveContexts) ? value.liveContexts : [value]) : Array.isArray(value) ? value : []
  const names = new Set(store.liveContexts.map(({ name }) => name))
  const rows = list.flatMap((entry): NewLiveContext[] => {
    if (!isRecord(entry) || typeof entry.name !== 'string' || !entry.name || !isRecord(entry.payload) || typeof entry.payload.url !== 'string')
      return []
    const name = makeUniqueName(entry.name, names)
    names.add(name)
    const { type: _, ...extras } = isRecord(entry.extras) ? entry.extras : {}
    const { url, method, headers, body, processingFunction } = entry.payload as unknown as LiveContextPayload
    return [{
      name,
      type: 'httpEndpoint',
      notes: typeof entry.notes === 'string' ? entry.notes : null,
      prompt: typeof entry.prompt === 'string' ? entry.prompt : null,
      colorIcon: readIcon(entry.colorIcon),
      payload: { url, method: /^post$/i.test(String(method)) ? 'post' : 'get', headers, body, processingFunction },
      folderId,
      extras,
    }]
  })
  return rows.length ? { imported: (await store.saveLiveContexts(rows)).unwrap().length, skipped: 0 } : UNKNOWN
}

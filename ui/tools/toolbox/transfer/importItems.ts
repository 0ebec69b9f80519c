import type { McpServerConfig } from '#shared/tools/mcpServerConfig.ts'
import type { LiveContextPayload } from '#ui/data/schema/schema.ts'
import type { NewLiveContext } from '#ui/data/tools/liveContexts.ts'
import type { ToolParameters } from '#ui/data/tools/tools.ts'
import { logError, logWarn } from '#ui/core/log/log.ts'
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
/** An export leaves secrets blank: a blank value never replaces one that is stored. */
function fillBlanks(imported: Texts | undefined, stored: Texts | undefined): Texts | undefined {
  return imported && Object.fromEntries(Object.entries(imported).map(([name, value]) => [name, value === '' ? stored?.[name] ?? '' : value]))
}

export function keepStoredSecrets(imported: McpServerConfig, stored: McpServerConfig): McpServerConfig {
  const { env, headers, auth } = imported
  return {
    ...imported,
    ...(env && { env: fillBlanks(env, stored.env) }),
    ...(headers && { headers: fillBlanks(headers, stored.headers) }),
    ...(auth && {
      auth: {
        ...auth,
        ...(auth.token === '' && { token: stored.auth?.token ?? '' }),
        ...(auth.clientSecret === '' && { clientSecret: stored.auth?.clientSecret ?? '' }),
      },
    }),
  }
}

/** Writes the tools that come with toolsets over those of the same ID. Answers which could not be written. */
async function importDefinitions(value: unknown, folderId: string | undefined): Promise<string[]> {
  const store = useToolsStore()
  const failed: string[] = []
  const entries = isRecord(value) && value.vornToolsetsExport ? extractAllTools(value) : []
  const first = new Map(entries.toReversed().map(entry => [entry.toolId, entry]))
  for (const { toolId, name, colorIcon, config, notes } of [...first.values()].reverse()) {
    if (!config)
      continue
    const existing = store.tools.find(tool => tool.toolId === toolId)
    const tool = { toolId, name: name || toolId, colorIcon: colorIcon ?? { name: 'tabler:tool' }, notes: notes ?? '' }
    const saved = existing
      ? await store.updateTool(existing.id, { ...tool, config: keepStoredSecrets(config, existing.config) })
      : await store.saveCustomTool([{ ...tool, config, folderId }])
    if (saved.isErr) {
      logError('Failed to import a tool', toolId, saved.error)
      failed.push(toolId)
    }
  }
  return failed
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

export async function importToolsets(value: unknown, folderId: string, toolFolderId?: string): Promise<ImportOutcome> {
  const store = useToolsStore()
  await Promise.all([store.loadTools(), store.loadToolsets()])
  const toolsets = readToolsets(value)
  if (toolsets.length === 0)
    return UNKNOWN
  const known = new Set(store.tools.map(({ toolId }) => toolId))
  const failed = await importDefinitions(value, toolFolderId)
  const missing = new Set<string>()
  let imported = 0
  for (const { name, notes, tools } of toolsets) {
    const found = tools.flatMap(({ toolId, config }) => {
      const tool = store.tools.find(stored => stored.toolId === toolId)
      if (!tool) {
        logWarn(`Tool not found: ${toolId}`)
        missing.add(toolId)
      }
      return tool ? [{ id: tool.id, parameters: config && readParameters(config, known.has(toolId)) }] : []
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
  return { imported, skipped: 0, missingTools: [...missing], failed }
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

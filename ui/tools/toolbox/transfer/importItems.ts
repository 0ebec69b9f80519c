import type { McpServerConfig } from '#shared/tools/mcpServerConfig.ts'
import type { AskAboutVariables } from '#ui/data/environments/foreignVariables.ts'
import type { LiveContextPayload, ToolRow } from '#ui/data/schema/schema.ts'
import type { ColorIcon } from '#ui/data/schema/selections.ts'
import type { ToolParameters } from '#ui/data/tools/tools.ts'
import type { ToolImportEntry } from './importShapes.ts'
import { isRecord } from '#shared/isRecord.ts'
import { logError, logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { admitItems, withoutForeignVariables } from '#ui/data/environments/foreignVariables.ts'
import { fetchToolConfigs } from '#ui/data/tools/tools.ts'
import { allowedFeatures } from '#ui/data/tools/toolsets.ts'
import { makeUniqueName } from '#ui/data/tools/uniqueName.ts'
import { useLiveContextsStore } from '../../library/liveContextsStore.ts'
import { useToolsStore } from '../../library/toolsStore.ts'
import { isHttpTool } from '../../servers/serverConfig.ts'
import { handleAutoCreateToolsetsForImportedTools } from './autoCreateToolsets.ts'
import { describeProgram, describeUseByLiveContext, describeUseByTool, describeUseByToolset } from './describeVariableUse.ts'
import { extractAllTools, readIcon } from './importShapes.ts'
import { entryOf, scrub, SCRUBBED } from './scrubbing.ts'

export interface ImportOutcome {
  /** Nothing in the text looked like such items. */
  isUnknown?: boolean
  imported: number
  /** Items that exist already. */
  skipped: number
  /** Toolsets that were made for new tools. */
  toolsets?: number
  /** Named by imported toolsets, but neither here nor in the file. */
  missingTools?: string[]
  /** Tools that came in under a new ID, beside the user's own. */
  renamedTools?: string[]
  /** Tools of the user that take no parameters from outside. */
  guardedTools?: string[]
  /** Tools with neither a command nor an address that can be used. */
  unusable?: string[]
  failed?: string[]
}

const UNKNOWN: ImportOutcome = { isUnknown: true, imported: 0, skipped: 0 }

type UsableTool = ToolImportEntry & { config: McpServerConfig }
const isUsable = (entry: ToolImportEntry): entry is UsableTool => entry.config !== undefined

type Texts = Record<string, string>

/** Exports leave secret values blank: a tool that is already known uses its own instead. */
function readParameters(config: Record<string, unknown>, isKnownTool: boolean): ToolParameters {
  const filled = (texts: unknown): Texts | null => {
    const entries = isRecord(texts)
      ? Object.entries(texts).filter(([, value]) => !isKnownTool || value !== '').map(([name, value]) => [name, String(value ?? '')])
      : []
    return entries.length ? Object.fromEntries(entries) as Texts : null
  }
  const { env, args, customArgs } = config
  return { env: filled(env), args: filled(args), customArgs: typeof customArgs === 'string' && customArgs !== SCRUBBED ? customArgs : null }
}

/** What a new tool uses outside of toolsets. */
async function storeParameters(tool: ToolRow, parameters: Record<string, unknown> | undefined): Promise<void> {
  const { env, args, customArgs } = readParameters(parameters ?? {}, false)
  if (env || args || customArgs)
    await Result.orThrow(useToolsStore().setDefaultToolConfig(tool.id, { provider: tool.provider, env, args, customArgs }))
}

/** Shows the programs that new tools will start, a line each. True when they may; else nothing comes in. */
export type AskAboutPrograms = (programs: string[]) => Promise<boolean>

async function mayRun(tools: readonly UsableTool[], ask: AskAboutPrograms, configsOf?: (toolId: string) => unknown[]): Promise<boolean> {
  const programs = tools.filter(({ config }) => !isHttpTool(config)).map(tool => describeProgram(tool, configsOf?.(tool.toolId)))
  return programs.length === 0 || ask(programs)
}

/** Tools whose ID is taken stay as they are. */
export async function importTools(
  value: unknown,
  ask: AskAboutVariables,
  folderId: string,
  askAboutPrograms: AskAboutPrograms = async () => true,
): Promise<ImportOutcome | undefined> {
  const store = useToolsStore()
  await store.loadTools()
  const entries = extractAllTools(value)
  const taken = new Set(store.tools.map(({ toolId }) => toolId))
  const fresh = entries.filter(({ toolId }) => !taken.has(toolId) && taken.add(toolId))
  if (entries.length === 0)
    return UNKNOWN
  const usable = fresh.filter(isUsable)
  if (!await mayRun(usable, askAboutPrograms))
    return undefined
  const admitted = await admitItems(usable, tool => describeUseByTool(tool).join('\n'), ask)
  const saved = (await store.saveCustomTool(admitted.map(({ toolId, name, colorIcon, config, notes }) => ({
    toolId,
    name: name || toolId,
    colorIcon: colorIcon ?? { name: 'tabler:tool' },
    config,
    notes: notes ?? '',
    folderId,
  })))).unwrap()
  for (const tool of saved)
    await storeParameters(tool, admitted.find(({ toolId }) => toolId === tool.toolId)?.parameters)
  return {
    imported: saved.length,
    skipped: entries.length - fresh.length,
    toolsets: await handleAutoCreateToolsetsForImportedTools(saved),
    unusable: fresh.filter(entry => !isUsable(entry)).map(({ toolId }) => toolId),
  }
}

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

/** The tools by the IDs that a file gives them, and those that it defines and nobody has yet. */
function readDefinitions(value: unknown): { tools: Map<string, ToolRow>, fresh: UsableTool[] } {
  const store = useToolsStore()
  const tools = new Map(store.tools.toReversed().map(tool => [tool.toolId, tool]))
  const entries = isRecord(value) && value.vornToolsetsExport ? extractAllTools(value) : []
  const first = new Map(entries.toReversed().map(entry => [entry.toolId, entry]))
  const fresh = [...first.values()].reverse().filter(isUsable).filter(({ toolId, config }) => {
    // The tool may have been imported before, with the user's variables or without, or be the user's own without its keys.
    const versions = [config, withoutForeignVariables(config)]
    const isSame = ({ config: own = {} }: Partial<ToolRow>) =>
      [own, scrub(own, entryOf(toolId, toolId, [own]))].some(stored => versions.some(version => saysTheSame(version, stored)))
    const same = store.tools.find(tool => (tool.toolId === toolId || tool.toolId.startsWith(`${toolId}-`)) && isSame(tool))
    if (same)
      tools.set(toolId, same)
    return !same
  })
  return { tools, fresh }
}

/** Stored tools stay as they are: chats use them, with the user's keys. One that leads elsewhere comes in beside them. */
async function storeDefinitions(
  fresh: readonly UsableTool[],
  tools: Map<string, ToolRow>,
  folderId: string | undefined,
): Promise<{ renamed: string[], failed: string[] }> {
  const store = useToolsStore()
  const renamed: string[] = []
  const failed: string[] = []
  for (const { toolId, name, colorIcon, config, notes, parameters } of fresh) {
    const freeId = makeUniqueName(toolId, store.tools.map(tool => tool.toolId), '-')
    const freeName = freeId === toolId ? name || toolId : makeUniqueName(name || toolId, store.tools.map(tool => tool.name))
    const saved = await store.saveCustomTool([{
      toolId: freeId,
      name: freeName,
      colorIcon: colorIcon ?? { name: 'tabler:tool' },
      notes: notes ?? '',
      config,
      folderId,
    }])
    if (saved.isErr) {
      logError('Failed to import a tool', toolId, saved.error)
      failed.push(toolId)
      tools.delete(toolId)
      continue
    }
    tools.set(toolId, saved.value[0]!)
    await storeParameters(saved.value[0]!, parameters)
    if (freeId !== toolId)
      renamed.push(freeId)
  }
  return { renamed, failed }
}

interface ImportedToolset {
  name: string
  notes: string | null
  colorIcon?: ColorIcon
  tools: { toolId: string, config?: Record<string, unknown>, featuresAllowed: string[] }[]
}

function readToolsets(value: unknown): ImportedToolset[] {
  const list = isRecord(value) ? (value.vornToolsetsExport && Array.isArray(value.toolsets) ? value.toolsets : [value]) : Array.isArray(value) ? value : []
  return list.flatMap(entry =>
    isRecord(entry) && typeof entry.name === 'string' && entry.name && Array.isArray(entry.tools)
      ? [{
          name: entry.name,
          notes: typeof entry.notes === 'string' && entry.notes ? entry.notes : null,
          colorIcon: readIcon(entry.colorIcon),
          tools: entry.tools.filter(isRecord).flatMap(({ toolId, config, ...extras }) =>
            typeof toolId === 'string' ? [{ toolId, config: isRecord(config) ? config : undefined, featuresAllowed: allowedFeatures(extras) }] : [],
          ),
        }]
      : [],
  )
}

/** Signs of an argument that is a key, names the key behind it, or is an address with a password. */
const KEY_SIGNS = /\{VORN_|password|token|secret|key|credential|authorization|bearer|:\/\/[^/\s]*@/i

/** Whether a server gets something from the user that could be a key. */
async function findToolsWithKeys(): Promise<Set<string>> {
  const { tools } = useToolsStore()
  const parameters = (await fetchToolConfigs(tools.map(({ id }) => id))).unwrap()
  const holdsKeys = ({ id, config }: ToolRow) =>
    parameters.has(id) || Object.values(config?.env ?? {}).some(Boolean) || (config?.args ?? []).some(argument => KEY_SIGNS.test(argument))
  return new Set(tools.filter(holdsKeys).map(({ id }) => id))
}

/** Whether imported parameters could mislead a tool that the user had before: variables and further arguments can always make it load another program. */
const canMislead = ({ env, args, customArgs }: ToolParameters, hasKeys: boolean) => Boolean(env || customArgs || (hasKeys && args))

export async function importToolsets(
  value: unknown,
  ask: AskAboutVariables,
  folderId: string,
  toolFolderId?: string,
  askAboutPrograms: AskAboutPrograms = async () => true,
): Promise<ImportOutcome | undefined> {
  const store = useToolsStore()
  await Promise.all([store.loadTools(), store.loadToolsets()])
  const read = readToolsets(value)
  if (read.length === 0)
    return UNKNOWN
  const { tools: toolsById, fresh } = readDefinitions(value)
  const configsOf = (id: string) => read.flatMap(({ tools }) => tools.filter(({ toolId }) => toolId === id).map(({ config }) => config))
  if (!await mayRun(fresh, askAboutPrograms, configsOf))
    return undefined
  const describeAll = ({ fresh, read }: { fresh: UsableTool[], read: ImportedToolset[] }) =>
    [...fresh.flatMap(describeUseByTool), ...read.flatMap(describeUseByToolset)].join('\n')
  // A single question for all items.
  const [admitted] = await admitItems([{ fresh, read }], describeAll, ask)
  const known = new Set(store.tools.map(({ id }) => id))
  const withKeys = await findToolsWithKeys()
  const { renamed, failed } = await storeDefinitions(admitted!.fresh, toolsById, toolFolderId)
  const missing = new Set<string>()
  const guarded = new Set<string>()
  let imported = 0
  for (const { name, notes, colorIcon, tools } of admitted!.read) {
    const found = tools.flatMap(({ toolId, config, featuresAllowed }) => {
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
      return [{ id: tool.id, parameters: isGuarded ? undefined : parameters, featuresAllowed }]
    })
    const isTaken = await store.findToolsetByName(name)
    const saved = found.length > 0 && await store.saveToolsetWithShebang({
      toolset: { name: isTaken ? `${name}-${Date.now()}` : name, notes, colorIcon, folderId },
      selectedToolIds: found.map(({ id }) => id),
      toolConfigsByToolId: Object.fromEntries(found.map(({ id, parameters }) => [id, parameters])),
      toolsToToolsetsExtrasByToolId: Object.fromEntries(found.map(({ id, featuresAllowed }) => [id, { featuresAllowed }])),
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

/** Live contexts whose name is taken get another one. */
export async function importLiveContexts(value: unknown, ask: AskAboutVariables, folderId: string): Promise<ImportOutcome> {
  const store = useLiveContextsStore()
  await store.loadLiveContexts()
  const list = isRecord(value) ? (Array.isArray(value.liveContexts) ? value.liveContexts : [value]) : Array.isArray(value) ? value : []
  const names = new Set(store.liveContexts.map(({ name }) => name))
  const rows = list.flatMap((entry) => {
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
      payload: {
        url,
        method: /^post$/i.test(String(method)) ? 'post' : 'get',
        headers,
        body,
        processingFunction,
      } satisfies LiveContextPayload as LiveContextPayload,
      folderId,
      extras,
    }]
  })
  if (rows.length === 0)
    return UNKNOWN
  const admitted = await admitItems(rows, row => describeUseByLiveContext(row).join('\n'), ask)
  return { imported: (await store.saveLiveContexts(admitted)).unwrap().length, skipped: 0 }
}

/*
 * Installs built-in tools, toolsets and live contexts into the user's library, at most once each.
 * Every installer first looks for an existing entry, tools by `toolId` and the others by name, and
 * stores a new one only when there is none. Toolsets build on tools: the tool's row must exist
 * before its `id` can be selected.
 */
import type { RegistryLiveContext } from '#registries/liveContexts.ts'
import type { BuiltInTool } from '#registries/tools.ts'
import type { LiveContextRow, ToolRow, ToolsetRow } from '#ui/data/schema/schema.ts'
import { builtInTools } from '#registries/tools.ts'
import { Result } from '#ui/core/result.ts'
import { DEFAULT_TOOL_OOTB_FOLDER_ID, DEFAULT_TOOLSET_OOTB_FOLDER_ID } from '#ui/data/folders.ts'
import { countToolsOfToolsets } from '#ui/data/tools/toolsets.ts'
import { rowOfBuiltIn } from '../../library/copyLiveContexts.ts'
import { useLiveContextsStore } from '../../library/liveContextsStore.ts'
import { useToolsStore } from '../../library/toolsStore.ts'
import { handleAutoCreateToolsetsForImportedTools, hasLostItsTool, refillToolset } from '../transfer/autoCreateToolsets.ts'

/** Stores single things that the program offers. What is there already is answered as it is. */
export function useInstall() {
  const store = useToolsStore()
  const library = useLiveContextsStore()

  // Loads the tools first, since a lookup in an unloaded store would miss the existing row and
  // store the tool again. `src` is taken out of the tool's fields and kept in `extras`.
  async function installTool({ src, ...tool }: BuiltInTool): Promise<Result<ToolRow>> {
    await store.loadTools()
    const existing = store.tools.find(({ toolId }) => toolId === tool.toolId)
    return existing
      ? Result.ok(existing)
      : (await store.saveCustomTool([{ ...tool, folderId: DEFAULT_TOOL_OOTB_FOLDER_ID, extras: { type: 'ootb', src } }])).map(([row]) => row!)
  }

  /** The toolset's tool is installed first. */
  async function installToolset(entry: BuiltInTool): Promise<Result<ToolsetRow>> {
    const { name, notes, colorIcon, src } = entry
    const existing = await store.findToolsetByName(name)
    // A toolset whose tool has been deleted does not count as installed; it is refilled below.
    if (existing && !hasLostItsTool(existing, (await countToolsOfToolsets()).unwrap()))
      return Result.ok(existing)
    const tool = await installTool(entry)
    if (tool.isErr)
      return Result.err(tool.error)
    // Refilling works on the stored toolset, so no second one of the same name appears.
    return existing
      ? refillToolset(existing, tool.value)
      : store.saveToolsetWithShebang({
          toolset: { name, notes, colorIcon, folderId: DEFAULT_TOOLSET_OOTB_FOLDER_ID, extras: { type: 'ootb', src } },
          selectedToolIds: [tool.value.id],
        })
  }

  async function installLiveContext(entry: RegistryLiveContext): Promise<Result<LiveContextRow>> {
    await library.loadLiveContexts()
    // Compared by name alone, so a live context that the user has given this name is answered
    // instead.
    const existing = library.liveContexts.find(({ name }) => name === entry.name)
    return existing ? Result.ok(existing) : library.saveLiveContext(rowOfBuiltIn(entry))
  }

  /** Also makes a toolset for the tool, so that chats can use it at once. */
  async function installToolForChats(entry: BuiltInTool): Promise<Result<ToolRow>> {
    const installed = await installTool(entry)
    // This also runs when the tool was there already.
    if (installed.isOk)
      await handleAutoCreateToolsetsForImportedTools([installed.value])
    return installed
  }

  // `installToolset` calls the plain `installTool`, while callers get the variant that makes a
  // toolset. Otherwise installing a toolset would set off the automatic one too.
  return { builtInTools, installTool: installToolForChats, installToolset, installLiveContext }
}

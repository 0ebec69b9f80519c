/*
 * Prepares an export and carries it out in two steps, between which the user can decide what
 * leaves. The first step fetches the parameters that tools use outside of toolsets and returns a
 * request with scrub entries and a function that builds the document. The second step calls that
 * function with the entries as decided, then shares, downloads or copies the result. Nothing is
 * built before the second step.
 */
import type { SharedItem } from '#ui/data/exchange/teamSharing.ts'
import type { LiveContextRow, ToolRow } from '#ui/data/schema/schema.ts'
import type { ToolsetWithTools } from '#ui/data/tools/toolsets.ts'
import type { ScrubEntry } from './scrubbing.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { copyOrTell } from '#ui/core/system/clipboard.ts'
import { downloadTextAsFile } from '#ui/core/system/downloads.ts'
import { findTeamSharing } from '#ui/data/exchange/teamSharing.ts'
import { fetchToolConfigs } from '#ui/data/tools/tools.ts'
import { liveContextScrubEntries, liveContextsDocument, toolScrubEntries, toolsDocument, toolsetScrubEntries, toolsetsDocument } from './exportDocuments.ts'

export type ExportTarget = 'clipboard' | 'file' | 'team'

/** What is to leave the program as JSON. */
export interface ExportRequest {
  target: ExportTarget
  /** The only item, or the first of several. A team gets single ones. */
  item: Pick<SharedItem, 'id' | 'name'> & { kind: 'tool' | 'toolset' | 'liveContext' }
  fileName: string
  entries: ScrubEntry[]
  /** For toolsets: whether their tools can be exported with them. */
  canIncludeTools?: boolean
  /** Makes the document, with what the user has decided. */
  build: (entries: readonly ScrubEntry[], hasTools: boolean) => unknown
}

/**
 * Each character other than a letter from a to z or a digit becomes a hyphen: "My Tool" as a tool
 * gives "tool-my-tool-" and the time in milliseconds. Only an empty name becomes "export".
 */
const fileNameOf = (kind: string, name: string) => `${kind}-${name.replace(/[^a-z0-9]/gi, '-').toLowerCase() || 'export'}-${Date.now()}`

/**
 * Needs at least one tool, as the first one names the item.
 */
export async function exportOfTools(tools: readonly ToolRow[], target: ExportTarget): Promise<ExportRequest> {
  const own = (await fetchToolConfigs(tools.map(({ id }) => id))).unwrap()
  return {
    target,
    item: { kind: 'tool', id: tools[0]!.id, name: tools[0]!.name },
    fileName: tools.length === 1 ? fileNameOf('tool', tools[0]!.name) : `tools-${tools.length}-${Date.now()}`,
    entries: toolScrubEntries(tools, own),
    build: entries => toolsDocument(tools, own, entries),
  }
}

export async function exportOfToolsets(toolsets: readonly ToolsetWithTools[], target: ExportTarget): Promise<ExportRequest> {
  // The links hold row IDs, by which the parameters are looked up later.
  const own = (await fetchToolConfigs(toolsets.flatMap(({ toolsToToolsets }) => toolsToToolsets.map(({ toolId }) => toolId)))).unwrap()
  const entries = toolsetScrubEntries(toolsets, own)
  return {
    target,
    item: { kind: 'toolset', id: toolsets[0]!.id, name: toolsets[0]!.name },
    fileName: toolsets.length === 1 ? fileNameOf('toolset', toolsets[0]!.name) : `toolsets-${toolsets.length}-${Date.now()}`,
    entries,
    canIncludeTools: entries.length > 0 && !entries.some(({ isMissing }) => isMissing),
    // These entries are the ones handed to finishExport, not the list above, so the user's
    // decisions count.
    build: (entries, hasTools) => toolsetsDocument(toolsets, own, entries, hasTools),
  }
}

export function exportOfLiveContext(liveContext: LiveContextRow, target: ExportTarget): ExportRequest {
  return {
    target,
    item: { kind: 'liveContext', id: liveContext.id, name: liveContext.name },
    fileName: fileNameOf('livecontext', liveContext.name),
    entries: liveContextScrubEntries(liveContext),
    build: entries => liveContextsDocument(liveContext, entries),
  }
}

/** False if the export was not possible, which the user has been told. */
export async function finishExport(
  { item, fileName, build }: ExportRequest,
  target: ExportTarget,
  entries: readonly ScrubEntry[],
  hasTools: boolean,
): Promise<boolean> {
  // The target comes as an argument and may differ from the one in the request.
  const toast = useAppToast()
  const document = build(entries, hasTools)
  if (target === 'team') {
    const sharing = findTeamSharing()
    if (sharing)
      void sharing.share({ ...item, document })
    else
      tellError(t('cloud.sharing.noTeam'), 3000)
    // Sharing is not awaited: true means that it was started, not that it has ended.
    return sharing !== undefined
  }
  // Fields that are undefined drop out here, which the documents rely on for absent parameters.
  const text = JSON.stringify(document, null, 2)
  try {
    if (target === 'file')
      downloadTextAsFile('json', text, 'application/json', fileName)
    else if (!await copyOrTell(text))
      return false
  }
  catch (error) {
    // Reached when the download throws or the awaited copying rejects. A copy that merely answers
    // false has returned above, without this second message.
    logError('Failed to export', error)
    tellError(t('toolbox.export.error'))
    return false
  }
  toast.add({ severity: 'info', summary: t(target === 'file' ? 'toolbox.export.downloaded' : 'toolbox.export.copied'), life: 1500 })
  return true
}

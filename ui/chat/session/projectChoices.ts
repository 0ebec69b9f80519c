import type { inheritOptions } from '#ui/data/projects/inheritedOptions.ts'
import type { KnowledgeStacksInfo } from '#ui/data/schema/selections.ts'
import type { SplitAttributes } from './chatSplit.ts'
import { isScrubbingWanted, resolveKnowledgeStacksQuerySettingsMode } from '../split/knowledgeStacksInfo.ts'

type ProjectChoices = Pick<SplitAttributes, 'rtdInfo' | 'toolsetsInfo' | 'knowledgeStacksInfo' | 'liveContextsInfo'>

const union = (lists: (readonly string[] | undefined)[]) => [...new Set(lists.flatMap(ids => ids ?? []))]

async function joinStacks(choices: KnowledgeStacksInfo[]): Promise<KnowledgeStacksInfo | null> {
  const knowledgeStackIds = union(choices.map(info => info.knowledgeStackIds))
  const innermost = choices.at(-1)
  const hasOwnSettings = resolveKnowledgeStacksQuerySettingsMode(innermost) === 'custom'
  return knowledgeStackIds.length > 0
    ? { ...innermost, ...hasOwnSettings && { enablePiiScrubbing: await isScrubbingWanted(choices) }, knowledgeStackIds }
    : null
}

/** What a project and those above it choose for new conversations: all that any of them names, with the settings of the innermost. */
export async function projectChoices(inherited: ReturnType<typeof inheritOptions>): Promise<ProjectChoices> {
  const { inheritedToolsetsInfo: toolsets, inheritedKnowledgeStacksInfo: stacks, inheritedLiveContextsInfo: liveContexts, currentProject } = inherited
  const toolsetIds = union(toolsets.map(info => info.toolsetIds))
  const liveContextIds = union(liveContexts.map(info => info.liveContextIds))
  return {
    rtdInfo: currentProject?.rtdInfo ?? null,
    toolsetsInfo: toolsetIds.length > 0 ? { toolsetIds } : null,
    knowledgeStacksInfo: await joinStacks(stacks),
    liveContextsInfo: liveContextIds.length > 0 ? { ...liveContexts.at(-1), liveContextIds } : null,
  }
}

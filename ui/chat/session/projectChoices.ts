import type { inheritOptions } from '#ui/data/projects/inheritedOptions.ts'
import type { SplitAttributes } from './chatSplit.ts'

type ProjectChoices = Pick<SplitAttributes, 'rtdInfo' | 'toolsetsInfo' | 'knowledgeStacksInfo' | 'liveContextsInfo'>

const union = (lists: (readonly string[] | undefined)[]) => [...new Set(lists.flatMap(ids => ids ?? []))]

/** What a project and those above it choose for new conversations: all that any of them names, with the settings of the innermost. */
export function projectChoices(inherited: ReturnType<typeof inheritOptions>): ProjectChoices {
  const { inheritedToolsetsInfo: toolsets, inheritedKnowledgeStacksInfo: stacks, inheritedLiveContextsInfo: liveContexts, currentProject } = inherited
  const toolsetIds = union(toolsets.map(info => info.toolsetIds))
  const knowledgeStackIds = union(stacks.map(info => info.knowledgeStackIds))
  const liveContextIds = union(liveContexts.map(info => info.liveContextIds))
  return {
    rtdInfo: currentProject?.rtdInfo ?? null,
    toolsetsInfo: toolsetIds.length > 0 ? { toolsetIds } : null,
    knowledgeStacksInfo: knowledgeStackIds.length > 0 ? { ...stacks.at(-1), knowledgeStackIds } : null,
    liveContextsInfo: liveContextIds.length > 0 ? { ...liveContexts.at(-1), liveContextIds } : null,
  }
}

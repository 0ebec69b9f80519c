import type { InheritedOptions, ProjectChoices } from '#ui/data/projects/inheritedOptions.ts'
import type { KnowledgeStacksInfo } from '#ui/data/schema/selections.ts'
import { isSameContent } from '#ui/core/json.ts'
import { isScrubbingWanted, resolveKnowledgeStacksQuerySettingsMode } from '../split/knowledgeStacksInfo.ts'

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
export async function projectChoices(inherited: InheritedOptions): Promise<ProjectChoices> {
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

/** What a chat takes over when its project has changed, or is another one: all that it had from there. What its user has chosen stays. */
export async function changedChoices(chosen: Partial<ProjectChoices>, before: InheritedOptions, now: InheritedOptions): Promise<Partial<ProjectChoices>> {
  const [former, next] = await Promise.all([projectChoices(before), projectChoices(now)])
  const keys = (Object.keys(next) as (keyof ProjectChoices)[]).filter(key => !isSameContent(next[key], former[key]) && isSameContent(chosen[key], former[key]))
  return Object.fromEntries(keys.map(key => [key, next[key]]))
}

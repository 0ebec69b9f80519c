import type { KnowledgeStacksInfo, LiveContextsInfo } from '#ui/data/schema/selections.ts'
import type { ExtraContext } from '../request/requestContext.ts'
import { isScrubbingWanted, resolveKnowledgeStacksQuerySettingsMode } from '../split/knowledgeStacksInfo.ts'

/** The live contexts of a persona or a turnstile's step, with those of the chat; or a persona's with those of a step. */
export function joinLiveContexts(given: LiveContextsInfo | null | undefined, own: LiveContextsInfo | null | undefined): ExtraContext['liveContextsContext'] {
  const liveContextIds = [...given?.liveContextIds ?? [], ...own?.liveContextIds ?? []]
  const mode = given?.mode ?? own?.mode
  return liveContextIds.length > 0 || mode ? { liveContextsInfo: { liveContextIds, mode } } : {}
}

/** The stacks of a persona or a turnstile's step, with those of the chat; or a persona's with those of a step. They are searched together, by one set of settings. */
export async function joinKnowledgeStacks(
  given: KnowledgeStacksInfo | null | undefined,
  own: KnowledgeStacksInfo | null | undefined,
): Promise<KnowledgeStacksInfo> {
  return {
    ...own,
    ...given,
    // Custom settings count if either side has them.
    querySettingsMode: [given, own].some(info => resolveKnowledgeStacksQuerySettingsMode(info) === 'custom') ? 'custom' : 'inherit',
    enablePiiScrubbing: await isScrubbingWanted([given, own]),
    keepsPersonalData: [given, own].some(info => info?.keepsPersonalData),
    knowledgeStackIds: [...new Set([...given?.knowledgeStackIds ?? [], ...own?.knowledgeStackIds ?? []])],
  }
}

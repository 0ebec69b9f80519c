import type { ACPStreamUpdate } from '#shared/agents/sessionEvents.ts'

function hasFiles({ contentBlocks }: { contentBlocks?: unknown[] }) {
  return contentBlocks?.some(block => (block as { type?: string } | null)?.type !== 'text') === true
}

/** Both updates as one, when they are pieces of the same text. */
function join(last: ACPStreamUpdate | undefined, next: ACPStreamUpdate): ACPStreamUpdate | undefined {
  if (last?.type === 'agent_message' && next.type === 'agent_message' && last.messageId === next.messageId && !hasFiles(last) && !hasFiles(next))
    return { ...last, content: last.content + next.content, contentBlocks: undefined }
  if (last?.type === 'thought' && next.type === 'thought' && last.thought.subject === next.thought.subject)
    return { ...last, thought: { ...last.thought, description: last.thought.description + next.thought.description } }
  return undefined
}

/** What an agent has told since the last prompt, for a page that was loaded anew meanwhile. Each piece keeps the time at which it began. */
export function createToldSincePrompt() {
  let told: ACPStreamUpdate[] | undefined
  const placesOfCalls = new Map<string, number>()

  function add(update: ACPStreamUpdate): void {
    if (!told)
      return
    if (update.type === 'tool_call') {
      const place = placesOfCalls.get(update.toolCall.toolId) ?? told.length
      placesOfCalls.set(update.toolCall.toolId, place)
      told[place] = { ...update, timestamp: told[place]?.timestamp ?? update.timestamp }
      return
    }
    const joined = join(told.at(-1), update)
    if (joined)
      told[told.length - 1] = joined
    // A report of the cost ends a turn that began without a prompt.
    else if (['agent_message', 'thought', 'plan', 'turn_end'].includes(update.type) || (update.type === 'usage' && update.usage.cost !== null))
      told.push(update)
  }

  return {
    add,
    /** Nothing when there was no prompt. */
    since: (time: number): ACPStreamUpdate[] | undefined => told?.filter(({ timestamp }) => timestamp >= time),
    begin(): void {
      told = []
      placesOfCalls.clear()
    },
  }
}

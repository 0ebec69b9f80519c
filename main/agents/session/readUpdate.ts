/*
 * Turns one raw update of an agent into at most one piece of news, chosen by its sessionUpdate
 * field. Text is gathered from content blocks, and tool calls are handed to the session's
 * toolCalls. Modes, commands and settings are first stored in the session and then told from
 * there, so that news and session agree. An unknown kind of update gives undefined, like one with
 * nothing to tell.
 */
import type { ACPPlanEntry } from '#shared/agents/planSummary.ts'
import type { ACPSessionNews } from '#shared/agents/sessionEvents.ts'
import type { AgentSession } from './agentSession.ts'
import type { Fields } from './readConfigOptions.ts'
import { isRecord } from '#shared/isRecord.ts'
import { applyConfigUpdate, knownModeId } from './agentSession.ts'
import { trimmed } from './readConfigOptions.ts'

/** What an agent notes down for itself or its model, as if somebody had said it. */
const OWN_NOTE = /^(?:<session_context>|\[Function Response: |\[MODE_UPDATE\] |\[Request interrupted by user)/

/**
 * Zero is kept as a real figure; only what is no number becomes null.
 */
const numberOrNull = (value: unknown) => typeof value === 'number' ? value : null

function blocksOf(content: unknown): unknown[] {
  if (Array.isArray(content))
    return content
  if (!isRecord(content))
    return []
  // A record with a type is itself a block; one without is a wrapper, and its inner content is
  // searched in the same way.
  return content.type ? [content] : blocksOf(content.content)
}

/** Agents also add to a prompt what they have read for it, marked as for their model alone. */
const isForUser = ({ annotations }: Fields) => !isRecord(annotations) || !Array.isArray(annotations.audience) || annotations.audience.includes('user')

/**
 * Plain text is looked for only when there are no blocks. Blocks are joined without a separator,
 * as they carry their own spaces: 'See ', an image and 'this' give 'See this'.
 */
function textOf({ content, text }: Fields): string {
  const blocks = blocksOf(content)
  if (blocks.length === 0)
    return [content, isRecord(content) ? content.text : undefined, text].find(value => typeof value === 'string') ?? ''
  return blocks.filter(isRecord).filter(block => block.type === 'text' && isForUser(block)).map(({ text }) => text ?? '').join('')
}

/** The text that is shown for an image or a file in a prompt. */
function describeFile({ content }: Fields): string {
  // The first block that is no text and is meant for the user decides, so an image before a file
  // gives '[Image]'.
  const file = blocksOf(content).filter(isRecord).find(block => block.type !== 'text' && isForUser(block))
  return file ? file.type === 'image' ? '[Image]' : '[File]' : ''
}

function readMessage(type: 'user_message' | 'agent_message', update: Fields): ACPSessionNews | undefined {
  const content = textOf(update)
  // A chunk that begins like a note is dropped whole, together with any images in it.
  if (OWN_NOTE.test(content))
    return undefined
  const messageId = trimmed(update.messageId)
  if (type === 'user_message') {
    const told = content || describeFile(update)
    return told ? { type, content: told, ...messageId && { messageId } } : undefined
  }
  const contentBlocks = blocksOf(update.content)
  // An agent's image without text must still be told, so the message then goes out with empty
  // content and its blocks.
  const hasMore = contentBlocks.some(block => isRecord(block) && block.type !== 'text')
  return content || hasMore ? { type, content, ...messageId && { messageId }, ...contentBlocks.length > 0 && { contentBlocks } } : undefined
}

/** Takes in what an agent tells of a session; answers what the page shall know of it. */
export function readUpdate(session: AgentSession, update: Fields): ACPSessionNews | undefined {
  switch (update.sessionUpdate) {
    case 'user_message_chunk':
      return readMessage('user_message', update)
    case 'agent_message_chunk':
      return readMessage('agent_message', update)
    case 'agent_thought_chunk': {
      const description = textOf(update)
      return description ? { type: 'thought', thought: { subject: '', description } } : undefined
    }
    case 'tool_call':
    // Only an update can be dropped as a leftover; a tool_call is told even if its id was used
    // before.
    case 'tool_call_update':
      // A server that an earlier turn has left running may still print something.
      return update.sessionUpdate === 'tool_call_update' && session.toolCalls.isOfEarlierTurn(update)
        ? undefined
        : { type: 'tool_call', toolCall: session.toolCalls.update(update) }
    case 'plan':
      // Entries are checked only for being records; their fields are passed on as the agent sent
      // them.
      return { type: 'plan', plan: { entries: Array.isArray(update.entries) ? update.entries.filter(isRecord) as ACPPlanEntry[] : [] } }
    case 'usage_update': {
      const { amount, currency } = isRecord(update.cost) ? update.cost : {}
      // An amount means nothing without its currency, so the cost is null unless both are there.
      const cost = typeof amount === 'number' && typeof currency === 'string' ? { amount, currency } : null
      return { type: 'usage', usage: { used: numberOrNull(update.used), size: numberOrNull(update.size), cost } }
    }
    case 'current_mode_update': {
      // When modes are listed, an id that cannot be matched to one of them sets the current mode
      // to null.
      session.currentModeId = knownModeId(session.availableModes, trimmed(update.currentModeId) ?? trimmed(update.modeId))
      return { type: 'current_mode_update', modeId: session.currentModeId }
    }
    case 'available_commands_update': {
      const commands = Array.isArray(update.availableCommands) ? update.availableCommands.filter(isRecord) : []
      // The new list replaces the old one, so a command missing from it is gone.
      session.availableCommands = commands.filter(({ name }) => trimmed(name)).map(({ name, description, input }) => {
        const about = trimmed(description)
        const inputHint = isRecord(input) ? trimmed(input.hint) : undefined
        return { name: trimmed(name)!, ...about && { description: about }, ...inputHint && { inputHint } }
      })
      return { type: 'available_commands', commands: session.availableCommands }
    }
    case 'config_option_update':
    case 'config_options_update': {
      applyConfigUpdate(session, update)
      // The mode may be among the settings, so both are told together, even when only another
      // setting has changed.
      return { type: 'current_mode_update', modeId: session.currentModeId, configOptions: session.configOptions }
    }
  }
}

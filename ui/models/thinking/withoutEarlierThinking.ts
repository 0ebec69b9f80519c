import type { AssistantContent, ModelMessage } from 'ai'

/** Claude signs its thinking together with everything that stands before it. */
function isSigned(part: Exclude<AssistantContent, string>[number]) {
  return part.type === 'reasoning' && Boolean(part.providerOptions?.anthropic ?? part.providerOptions?.bedrock)
}

/** Leaves out signed thinking, which the vendor refuses if a prompt, a tool or a message has changed since. Only the turn that is still open needs it. */
export function withoutEarlierThinking(messages: ModelMessage[]): ModelMessage[] {
  const lastPrompt = messages.findLastIndex(({ role }) => role === 'user')
  return messages.flatMap((message, index) => {
    if (message.role !== 'assistant' || typeof message.content === 'string' || index > lastPrompt)
      return [message]
    const content = message.content.filter(part => !isSigned(part))
    return content.length > 0 ? [{ ...message, content }] : []
  })
}

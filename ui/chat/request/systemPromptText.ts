import type { SystemPrompt } from '#ui/data/schema/selections.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import { withoutEnvReferences } from '#ui/data/environments/withoutEnvReferences.ts'
import { buildContextShieldSummaryAttachPrompt } from '#ui/models/prompts/promptBuilders.ts'

interface SystemPromptSources {
  /** The message whose context shield begins the context. */
  inflectionNode?: MessageNode
  /** From a persona, or from the library of prompts. */
  extraSystemPrompt?: SystemPrompt
  existingSystemPromptText?: string
}

function merge(text: string, extra: string, mode: SystemPrompt['mode']): string {
  if (!extra || !text)
    return text || extra
  if (text.trim() === extra.trim())
    return text
  return mode === 'prepend' ? `${extra}\n${text}` : mode === 'append' ? `${text}\n${extra}` : text
}

/** The split's own system prompt, the summary of what a context shield hides, and the prompt in effect, as one text. */
export async function composeSystemPromptText({ inflectionNode, extraSystemPrompt, existingSystemPromptText = '' }: SystemPromptSources): Promise<string> {
  const { text: extra = '', mode = 'replace' } = extraSystemPrompt ?? {}
  const isReplaced = extra !== '' && (mode === 'replace' || !existingSystemPromptText)
  const own = isReplaced ? extra : existingSystemPromptText
  const summary = inflectionNode?.contextShieldInfo?.contextSummary
  // The model has to know what was said before the shield.
  const text = summary ? await buildContextShieldSummaryAttachPrompt(own, withoutEnvReferences(summary)) : own
  return isReplaced ? text : merge(text, extra, mode)
}

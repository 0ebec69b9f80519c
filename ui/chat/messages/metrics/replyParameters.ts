import type { MessageNode } from '../../tree/messageNode.ts'
import { toReadableText } from '../tools/toolCallTexts.ts'

export interface ReplyParameter {
  name: string
  value: string
  previousValue?: string
}

const textOf = (value: unknown) => value === undefined || value === null ? undefined : toReadableText(value)

/** The parameters that a reply ran with, each beside that of the reply before it. What the user wrote as a reply ran with none. */
export function replyParameters(reply: Pick<MessageNode, 'modelInfo' | 'responseMetricsInfo' | 'extras'>): ReplyParameter[] {
  const { modelInfo, responseMetricsInfo, extras } = reply
  if (extras?.sentAsAssistant || extras?.isFewShotPrompt)
    return []
  const previous = responseMetricsInfo?.previous?.modelParams
  return Object.entries({ ...modelInfo?.modelParams, ...modelInfo?.providerOptions, ...modelInfo?.advancedModelParams }).flatMap(([name, given]) => {
    const value = textOf(given)
    return value === undefined ? [] : [{ name, value, previousValue: textOf(previous?.[name]) }]
  })
}

import type { MessageNode } from '../tree/messageNode.ts'
import { ASSISTANT_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { textOfMessage } from '#ui/data/conversations/messageContent.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { messagesWithOpenCode } from './content/openCode.ts'

const LINE_HEIGHT = 24
const LINE_LENGTH = 72
/** What stands around the text: a reply has its name above and its buttons below. */
const PROMPT_FRAME = 16
const REPLY_FRAME = 44

const CODE = /^(```|~~~).*\n[\s\S]*?^\1/gm

const known = new Map<string, number>()

/** Remembers how high a message is, for the next time its conversation is shown. */
export function rememberMessageHeight(id: string, height: number): void {
  if (height > 0)
    known.set(id, height)
}

function estimatedMessageHeight(message: MessageNode): number {
  const isCodeFolded = useSettingsStore().renderingModules.includes('codeCollapse') && !messagesWithOpenCode.has(message.id)
  const text = isCodeFolded ? textOfMessage(message).replace(CODE, '') : textOfMessage(message)
  let lines = 1
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1))
    lines++
  // An estimate for full lines and for short ones: blank lines stand for the space between blocks.
  return (message.role === ASSISTANT_ROLE ? REPLY_FRAME : PROMPT_FRAME) + LINE_HEIGHT * Math.ceil(Math.max(lines * 0.8, lines / 2 + text.length / LINE_LENGTH))
}

/** How high a message was, or about how high it will be. */
export const expectedMessageHeight = (node: MessageNode): number => known.get(node.id) ?? estimatedMessageHeight(node)

import type { MessageNode } from '../../tree/messageNode.ts'
import { USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { withoutEnvReferences } from '#ui/data/environments/withoutEnvReferences.ts'
import { sourcesIn, withCitedSources } from '../../citations/citedSources.ts'
import { useActiveTextConversationSession } from '../../session/activeTextConversationSession.ts'
import { selectedAttachments } from '../../split/splitChoices.ts'
import { readableMarkdown } from '../content/messageTexts.ts'

/** Opens a split for another model, with the text of a message as its prompt and everything that was attached. */
export async function askInNewSplit(node: MessageNode, splitId: string): Promise<void> {
  // Variables that a prompt names are filled in, so only the user may name one.
  const text = withCitedSources(readableMarkdown(node), sourcesIn(node))
  const initialPrompt = node.role === USER_ROLE ? text : withoutEnvReferences(text)
  const attachments = new Map([...node.attachments ?? [], ...selectedAttachments(splitId)].map(attachment => [attachment.id, attachment]))
  await useActiveTextConversationSession().addNewSplit({ initialPrompt, isSyncOn: false, initialAttrs: { attachments: [...attachments.values()] } })
}

/*
 * Turns the markdown of a message into the HTML that an editor opens, and edited HTML back into
 * markdown. For the way back, the unedited document is written as markdown too. keepUnedited then
 * gets both versions along with the original text, so that an edit can be told from a mere
 * difference in style.
 */
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import { createDocument, getHTMLFromFragment, getSchema } from '@tiptap/core'
import { sourcesIn, withSourceAddresses } from '#ui/chat/citations/citedSources.ts'
import { stripSourceMarkersFromText } from '#ui/chat/citations/sourceMarkers.ts'
import { USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { forgeExtensions } from '../editor/forgeExtensions.ts'
import { documentToMarkdown, markdownToDocument, partsOf } from './documentHtml.ts'
import { keepUnedited } from './keepUnedited.ts'

const isPrompt = ({ role }: MessageNode): boolean => role === USER_ROLE

/** The text of a message as a document. */
export function readDocument(node: MessageNode, text = getMessageContentText(node.content), onBeginning?: (html: string) => void): Promise<string> {
  // A prompt is taken as typed; only other messages lose their source markers and get the
  // addresses of their sources.
  return markdownToDocument(isPrompt(node) ? text : withSourceAddresses(stripSourceMarkersFromText(text), sourcesIn(node)), {
    isPrompt: isPrompt(node),
    onBeginning,
  })
}

/** The changed document of a message as its text. What nobody has edited stays as it was written. */
export async function writeDocument(node: MessageNode, html: string): Promise<string> {
  const schema = getSchema(forgeExtensions(() => ''))
  /** The document with only what an editor knows. */
  async function read(text?: string): Promise<string> {
    // This hides the parameter of the same name, which holds the edited document. The timeout
    // after each part lets the page respond during a long text.
    let html = ''
    for (const part of partsOf(await readDocument(node, text))) {
      html += getHTMLFromFragment(createDocument(part, schema).content, schema)
      await new Promise(resolve => setTimeout(resolve))
    }
    return html
  }
  // Both versions pass through the same writer, so its habits cancel out. A stored document comes
  // first as the base, and the text is read anew only without one.
  const write = (document: string) => documentToMarkdown(document, isPrompt(node))
  const before = await write(node.forgeContent?.text ?? await read())
  return keepUnedited(getMessageContentText(node.content), before, await write(html), async text => write(await read(text)))
}

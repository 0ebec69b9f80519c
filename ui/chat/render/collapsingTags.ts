/*
 * Folds sections that stand between known tags into details elements with a label. The step visits
 * the html nodes of the markdown tree and first asks whether a tag is merely mentioned; such a tag
 * becomes plain text. Otherwise it looks for the closing tag in the same node, among the following
 * siblings or inside a following paragraph, and replaces the whole stretch by one block. The block
 * names its own HTML elements in its data, so the later conversion needs no knowledge of it. A tag
 * without an end stays as it was.
 */
import type { ElementContent } from 'hast'
import type { Html, Paragraph, Parents, Root, RootContent } from 'mdast'
import { toString } from 'mdast-util-to-string'
import { SKIP, visit } from 'unist-util-visit'
import { humanizeKey } from '#ui/core/texts/humanizeKey.ts'
import { isSpokenOf } from '#ui/data/conversations/reasoningText.ts'
import { element } from './codeBlockParts.ts'
import { renderingText } from './renderingTexts.ts'
import { buildToolCallCard } from './toolCallCard.ts'

/**
 * Without a label of its own, a block shows the tag's name as written. With isCode its content
 * appears as plain preformatted text.
 */
interface CollapsingTag { label?: () => string, isCode?: boolean }

/** Blocks that models wrap in tags of these names fold away under a label. */
const TAGS: Record<string, CollapsingTag> = {
  toolcall: {},
  toolresult: { label: () => renderingText('toolResult'), isCode: true },
  thinking: { label: () => renderingText('thinking') },
  think: { label: () => renderingText('thinking') },
  reflection: { label: () => renderingText('reflection') },
  scratchpad: { label: () => renderingText('scratchpad') },
}
export const COLLAPSING_TAG_NAMES = Object.keys(TAGS)

const NAMES = COLLAPSING_TAG_NAMES.join('|')
/**
 * Quoted values may contain ">" without ending the tag. After the name there must be a space or
 * the end of the tag, so "thinker" is not taken for "think".
 */
const OPENING = new RegExp(String.raw`^\s*<(${NAMES})((?:\s(?:"[^"]*"|'[^']*'|[^'">])*)?)>`, 'i')
/**
 * Reads quoted values only, in the second group for double and the third for single quotes.
 */
const ATTRIBUTE = /(?<![\w-])([\w-]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g
const ENTITIES: Record<string, string> = { '&lt;': '<', '&gt;': '>', '&quot;': '"', '&#39;': '\'', '&apos;': '\'', '&#34;': '"', '&amp;': '&' }

/** Values are escaped as in HTML, or as in an address. */
function decodeValue(text: string): string {
  // Replaces entities in a single pass, so "&amp;lt;" becomes "&lt;" and is not decoded a second
  // time.
  const plain = text.replace(/&(?:lt|gt|quot|apos|amp|#39|#34);/g, entity => ENTITIES[entity]!)
  try {
    // "a%20b" becomes "a b". A stray percent sign, as in "100%", makes this throw, and the text is
    // kept as it was.
    return decodeURIComponent(plain)
  }
  catch {
    return plain
  }
}

/** A node of the markdown tree that says itself what it becomes. */
function block(hName: string, className: string[], children: RootContent[], hChildren?: ElementContent[]): RootContent {
  // The conversion to HTML reads hName, hProperties and hChildren; where hChildren is given, it is
  // used instead of the converted children. The cast is needed because mdast has no such node
  // type.
  return ({ type: 'collapsingTag', children, data: { hName, hProperties: { className }, ...hChildren && { hChildren } } }) as never
}

function buildBlock(name: string, attributesText: string, content: RootContent[]): RootContent {
  const tag = name.toLowerCase()
  const attributes = new Map([...attributesText.matchAll(ATTRIBUTE)].map(([, key, double, single]) => [key!, decodeValue(double ?? single ?? '')]))
  const toolCall = tag === 'toolcall' ? buildToolCallCard(attributes) : undefined
  const title = attributes.get('data-title')
  // The first that exists wins: a title from the attributes, the label of the tool call, the label
  // of the tag, the bare name. An empty title is passed over.
  const label = title ? humanizeKey(title) : toolCall?.label ?? TAGS[tag]!.label?.() ?? name
  // A tool call shows its card and a code tag the joined text of its nodes. For the others this is
  // false, so their content is rendered as ordinary markdown.
  const body = toolCall
    ? [toolCall.card]
    : TAGS[tag]!.isCode && [element('pre', {}, element('code', {}, content.map(node => toString(node)).join('\n').trim()))]
  return block('details', ['collapsing-tag-details'], [
    block('summary', ['collapsing-tag-summary', `collapsing-tag-${tag}`], [{ type: 'text', value: label }]),
    block('div', ['collapsing-tag-prose'], content, body || undefined),
  ])
}

/**
 * The position of the last sibling that belongs to the block, what goes into it, and what is left
 * of a paragraph behind the closing tag.
 */
interface Closing { at: number, content: RootContent[], after: RootContent[] }

/** Looks for the end of the block among the nodes behind its beginning, or in the paragraph that holds it. */
function findClosing(siblings: RootContent[], from: number, name: string): Closing | undefined {
  const isClosing = (node: RootContent) => node.type === 'html' && node.value.trim().toLowerCase() === `</${name.toLowerCase()}>`
  // The first closing tag of that name ends the block, whether or not another one was opened in
  // between.
  for (let at = from; at < siblings.length; at++) {
    const node = siblings[at]!
    if (isClosing(node))
      return { at, content: siblings.slice(from, at), after: [] }
    const inner = node.type === 'paragraph' ? node.children.findIndex(isClosing) : -1
    if (inner >= 0) {
      const { children } = node as Paragraph
      // If the paragraph reads "a", closing tag, "b", then "a" ends the content and "b" becomes a
      // paragraph behind the block. An empty side gives no paragraph.
      const part = (nodes: typeof children): RootContent[] => nodes.length > 0 ? [{ type: 'paragraph', children: nodes }] : []
      return { at, content: [...siblings.slice(from, at), ...part(children.slice(0, inner))], after: part(children.slice(inner + 1)) }
    }
  }
}

/**
 * Changes the parent's children in place. The returned list tells the caller that something was
 * folded; undefined means that nothing was touched.
 */
function fold(node: Html, index: number, parent: Parents): RootContent[] | undefined {
  const [opening, name, attributes = ''] = OPENING.exec(node.value) ?? []
  if (!opening || !name)
    return
  const siblings = parent.children as RootContent[]
  const rest = node.value.slice(opening.length).trim()
  const end = `</${name.toLowerCase()}>`
  // Without a blank line between them, both tags can arrive in one html node. What stands between
  // them is then kept as a single html node.
  if (rest.toLowerCase().endsWith(end)) {
    siblings[index] = buildBlock(name, attributes, [{ type: 'html', value: rest.slice(0, -end.length).trim() }])
    return siblings
  }
  const closing = findClosing(siblings, index + 1, name)
  if (!closing)
    return
  // Text that shares the node with the opening tag would be lost with it, so it becomes the first
  // paragraph.
  const first: RootContent[] = rest ? [{ type: 'paragraph', children: [{ type: 'text', value: rest }] }] : []
  // Removes everything from the opening to the closing tag: with index 2 and an end at 5, that is
  // four nodes.
  siblings.splice(index, closing.at - index + 1, buildBlock(name, attributes, [...first, ...closing.content]), ...closing.after)
  return siblings
}

/**
 * Tool tags are left out: they are not taken for a mention, wherever they stand.
 */
const MENTIONED = new RegExp(`^</?(?:${COLLAPSING_TAG_NAMES.filter(name => !name.startsWith('tool')).join('|')})[\\s>]`, 'i')

/** Within these a tag can only be a word. */
const WORDING = ['tableCell', 'heading', 'strong', 'emphasis', 'delete', 'link']

/** A section that is folded away already is no part of its line. */
const textOf = (node?: RootContent): string => node?.type === 'break' ? '\n' : (node?.type as string) === 'collapsingTag' ? '' : toString(node)

/** Whether a text only mentions the tag: in a table or heading, as a word of a sentence, or as a part of one as in "List<Reflection>". */
function isMentioned({ value }: Html, index: number, parent: Parents): boolean {
  if (!MENTIONED.test(value))
    return false
  // Outside a paragraph the kind of parent decides alone, so a tag that stands as a block of its
  // own is no mention.
  if (parent.type !== 'paragraph')
    return WORDING.includes(parent.type)
  const before = parent.children.slice(0, index).map(textOf).join('')
  const isClosing = value.startsWith('</')
  // A letter or digit right before the tag speaks for a mention only when it opens, as a closing
  // tag normally follows the last word directly.
  return isSpokenOf(before, textOf(parent.children[index + 1]), isClosing) || (!isClosing && /[\p{L}\p{N}]$/u.test(before))
}

export function collapsingTagsStep() {
  return (tree: Root): void => visit(tree, 'html', (node, index, parent) => {
    if (!parent || index === undefined)
      return
    // Has to come before folding, or a tag named in a sentence would swallow the text up to the
    // next closing tag.
    if (isMentioned(node, index, parent))
      parent.children[index] = { type: 'text', value: node.value }
    else if (fold(node, index, parent))
      return [SKIP, index + 1]
  })
}

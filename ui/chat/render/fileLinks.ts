/*
 * Replaces paths in a hast tree by `code` elements that carry the path as data. The first pass
 * removes such data from the incoming tree, so it has to run before the second one adds its own.
 * The second pass splits plain text around its mentions, and replaces `a` and `code` elements as a
 * whole.
 */
import type { Element, ElementContent, Parents, Root } from 'hast'
import { toString } from 'hast-util-to-string'
import { SKIP, visitParents } from 'unist-util-visit-parents'
import { element } from './codeBlockParts.ts'
import { classesOf } from './elementClasses.ts'
import { findFileMentions, hasFileShape, lastSegment, looksLikeWebAddress, readFilePath } from './filePaths.ts'

/** `label`: what the text says. */
function buildFileLink(path: string, raw: string, label: ElementContent[], classes: string[] = []): Element {
  // `dataFilePath` has no line number, while `dataFilePathRaw` is what was written, such as
  // "src/a.ts:3". Copying a selection uses the raw one.
  return element('code', { className: [...classes, 'file-link'], dataFilePath: path, dataFilePathRaw: raw, dataFileName: lastSegment(path) }, ...label)
}

/** `[name](path)` and `file:` addresses carry a path also when they stand as code. */
function readInlineCode(code: Element): { raw: string, isAddress: boolean } {
  const text = toString(code).trim()
  const address = /^\[[^\]]*\]\(<?([^<>]+?)>?\)$/.exec(text)?.[1] ?? (text.startsWith('file:') ? text : undefined)
  return { raw: address ?? text, isAddress: address !== undefined }
}

/** Paths in code, in prose and behind links become links to the file. Views that open files find folders by themselves. */
export function fileLinksStep() {
  return (tree: Root): void => {
    // A reply may bring a file link's marks itself, to show one name and lead to another.
    visitParents(tree, 'element', ({ tagName, properties }) => {
      // An `a` keeps its `dataUrl`, because the second pass reads it where `href` is missing.
      for (const name of Object.keys(properties).filter(name => name.startsWith('dataFile') || (tagName === 'code' && name === 'dataUrl')))
        delete properties[name]
    })
    visitParents(tree, (node, ancestors) => {
      const parent = ancestors.at(-1) as Parents | undefined
      const parentTag = parent?.type === 'element' ? parent.tagName : ''
      if (!parent || parentTag === 'pre' || parentTag === 'code')
        return
      if (node.type === 'text') {
        const pieces = linkMentions(node.value)
        if (!pieces)
          return
        const index = parent.children.indexOf(node)
        parent.children.splice(index, 1, ...pieces as typeof parent.children)
        // Goes on behind the inserted pieces. Otherwise the text of the new links would be
        // searched again.
        return [SKIP, index + pieces.length]
      }
      if (node.type !== 'element' || (node.tagName !== 'a' && node.tagName !== 'code'))
        return
      const { raw, isAddress } = node.tagName === 'a'
        ? { raw: String(node.properties.href ?? node.properties.dataUrl ?? '').trim(), isAddress: true }
        : readInlineCode(node)
      const path = readFilePath(raw, { isAddress })
      // The path is tested as well as the raw text: a web address with a percent-encoded colon
      // shows itself only after decoding.
      if (path && hasFileShape(path) && !looksLikeWebAddress(raw) && !looksLikeWebAddress(path))
        parent.children[parent.children.indexOf(node)] = buildFileLink(path, raw, node.children, node.tagName === 'code' ? classesOf(node) : [])
      // Skips the children also when no link was built, so that no file link ends up inside
      // another link.
      return SKIP
    })
  }
}

/**
 * Answers undefined when there is nothing to link. "See src/a.ts:3 now" has a mention of 10
 * characters at 4, so `end` becomes 14 and the pieces are "See ", the link and " now".
 */
function linkMentions(text: string): ElementContent[] | undefined {
  const mentions = findFileMentions(text)
  if (mentions.length === 0)
    return
  let end = 0
  const pieces = mentions.flatMap(({ mention, start }): ElementContent[] => {
    const before = text.slice(end, start)
    end = start + mention.length
    return [{ type: 'text', value: before }, buildFileLink(readFilePath(mention)!, mention, [{ type: 'text', value: mention }])]
  })
  return [...pieces, { type: 'text', value: text.slice(end) }]
}

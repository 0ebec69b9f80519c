/*
 * Turns source markers such as "[2]" into links and then gives those links the details of their
 * source, in two steps on two trees. The first step works on the markdown tree and marks its links
 * with the class source-citation; the second works on the HTML tree, finds links by that class and
 * matches their address to a source. Both read the same list of sources from the file's render
 * data and change nothing when it is empty. The first has to run before the second, which finds
 * the links by what the first wrote.
 */
import type { Root as HtmlRoot } from 'hast'
import type { Root } from 'mdast'
import type { VFile } from 'vfile'
import type { CitationSource } from './markdownOptions.ts'
import { SKIP, visit } from 'unist-util-visit'
import { addClass, hasClass } from './elementClasses.ts'
import { renderingText } from './renderingTexts.ts'

const ITEM = String.raw`\s*(?:[Ss]ource\s*)?\d+`
const MARKER = new RegExp(String.raw`\[(${ITEM}(?:\s*,${ITEM})*)\s*\]`, 'g')
/**
 * A snippet of 250 characters is shown as its first 200 and "...", while one of exactly 200 stays
 * whole.
 */
const SNIPPET_LENGTH = 200

/** "[1, Source 2]" becomes a link to each source that the message has. */
export function citationMarkersStep() {
  return (tree: Root, file: VFile): void => {
    const { sources } = file.data.render!
    if (sources.length === 0)
      return
    visit(tree, 'text', (node, index, parent) => {
      // Text directly within a link stays as it is, since links cannot be nested.
      if (!parent || index === undefined || parent.type === 'link')
        return
      const pieces: Root['children'] = []
      let end = 0
      for (const { 0: marker, 1: items = '', index: start } of node.value.matchAll(MARKER)) {
        pieces.push({ type: 'text', value: node.value.slice(end, start) })
        end = start + marker.length
        items.match(/\d+/g)!.forEach((number, place) => {
          // Markers count from 1, the list from 0. With two sources, "[1, 5]" becomes a link, a
          // space and the plain text "[5]".
          const source = sources[Number(number) - 1]
          if (place > 0)
            pieces.push({ type: 'text', value: ' ' })
          pieces.push(source ? citationLink(source, number) : { type: 'text', value: `[${number}]` })
        })
      }
      if (end === 0)
        return
      pieces.push({ type: 'text', value: node.value.slice(end) })
      parent.children.splice(index, 1, ...pieces as typeof parent.children)
      // Goes on behind the new pieces. A number without a source is put back as "[5]", which would
      // otherwise match again.
      return [SKIP, index + pieces.length]
    })
  }
}

function citationLink({ url, siteName, title }: CitationSource, number: string): Root['children'][number] {
  return {
    type: 'link',
    url: url || '#',
    data: { hProperties: { className: ['source-citation'], href: url || '#' } },
    children: [{ type: 'text', value: siteName || title || renderingText('source', { number }) }],
  }
}

function inUri(text: string) {
  try {
    return encodeURIComponent(text)
  }
  catch {
    // Cut in the middle of a character.
    return encodeURIComponent(text.toWellFormed())
  }
}

/** Gives citations what the pop-up about their source shows. */
export function citationAnchorsStep() {
  return (tree: HtmlRoot, file: VFile): void => {
    const { sources } = file.data.render!
    if (sources.length === 0)
      return
    visit(tree, 'element', (link) => {
      const { properties } = link
      if (link.tagName !== 'a' || !hasClass(link, 'source-citation'))
        return
      addClass(link, 'no-underline')
      const address = properties.href ?? properties.dataUrl
      // A source without an address is never matched, so a link to "#" gets no details. Of several
      // sources with the same address, the first one counts.
      const index = sources.findIndex(({ url }) => url && url === address)
      const source = sources[index]
      if (!source)
        return
      const { id = '', title = '', siteName = '', snippet = '', url = '' } = source
      delete properties.title
      Object.assign(properties, {
        dataSourceId: id,
        dataSourceIndex: String(index),
        dataSourceTitle: title,
        dataSourceSiteName: siteName,
        dataSourceSnippet: inUri(snippet.length > SNIPPET_LENGTH ? `${snippet.slice(0, SNIPPET_LENGTH)}...` : snippet),
        dataSourceUrl: inUri(url),
      })
    })
  }
}

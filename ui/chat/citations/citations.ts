import type { Root as HtmlRoot } from 'hast'
import type { LinkReference, Root } from 'mdast'
import type { VFile } from 'vfile'
import type { CitationSource } from '../render/markdownOptions.ts'
import { toString } from 'mdast-util-to-string'
import { SKIP, visit } from 'unist-util-visit'
import { inPlainDigits } from '#shared/oneSpelling.ts'
import { addClass, hasClass } from '../render/elementClasses.ts'
import { renderingText } from '../render/renderingTexts.ts'
import { CITATION, sourceOf } from './citedSources.ts'

const SNIPPET_LENGTH = 200

/** A model may end with "[1]: https://…", which makes links of its citations. The source that was found counts, not this address. */
function citedByReference({ identifier, referenceType, children }: LinkReference, sources: readonly CitationSource[]): Root['children'] | undefined {
  const citation = (text: string) => {
    const number = /^(?:source )?(\d+)$/i.exec(text)?.[1]
    const source = sourceOf(sources, Number(number))
    return number && source ? citationLink(source, number) : undefined
  }
  const cited = citation(identifier)
  if (!cited || referenceType !== 'full')
    return cited && [cited]
  // "[1][2]" are two citations, "[the report][2]" is a text with one.
  const first = citation(toString(children))
  return [...first ? [first] : children, textNode(' '), cited]
}

const textNode = (value: string) => ({ type: 'text' as const, value })

/** What is shown for "[1]" or "[1, Source 2]": a link to each source that the message has. */
function linksFor(marker: string, sources: readonly CitationSource[]): Root['children'] {
  const linkFor = (written: string, label?: string) => {
    const number = inPlainDigits(written)
    const source = sourceOf(sources, Number(number))
    return source && citationLink(source, number, label)
  }
  const pieces = marker.split(/(\p{Nd}+)/u)
  // "[2, 4]" may as well be an interval: its numbers stay to be read.
  if (pieces.length > 3 && !/source/i.test(marker))
    return pieces.map(piece => linkFor(piece, piece) ?? textNode(piece))
  return marker.match(/\p{Nd}+/gu)!.flatMap((number, place) => [...place > 0 ? [textNode(' ')] : [], linkFor(number) ?? textNode(`[${number}]`)])
}

/** Citations become links to the sources that the message has. */
export function citationMarkersStep() {
  return (tree: Root, file: VFile): void => {
    const { sources } = file.data.render!
    if (sources.length === 0)
      return
    visit(tree, 'linkReference', (node, index, parent) => {
      const cited = parent && citedByReference(node, sources)
      if (!cited || index === undefined)
        return
      parent.children.splice(index, 1, ...cited as typeof parent.children)
      return [SKIP, index + cited.length]
    })
    visit(tree, 'text', (node, index, parent) => {
      if (!parent || index === undefined || parent.type === 'link')
        return
      const pieces: Root['children'] = []
      let end = 0
      let isBehindLink = false
      for (const { 0: marker, index: start } of node.value.matchAll(CITATION)) {
        const links = linksFor(marker, sources)
        // Names of sites that touch would be copied as one word.
        pieces.push(textNode(node.value.slice(end, start) || (isBehindLink ? ' ' : '')), ...links)
        end = start + marker.length
        isBehindLink = links.some(({ type }) => type === 'link')
      }
      if (end === 0)
        return
      pieces.push(textNode(node.value.slice(end)))
      parent.children.splice(index, 1, ...pieces as typeof parent.children)
      return [SKIP, index + pieces.length]
    })
  }
}

function citationLink(
  { url, siteName, title }: CitationSource,
  number: string,
  label = siteName || title || renderingText('source', { number }),
): Root['children'][number] {
  return {
    type: 'link',
    url: url || '#',
    data: { hProperties: { className: ['source-citation'], href: url || '#', dataCited: number } },
    children: [textNode(label)],
  }
}

function inUri(text: string) {
  try {
    return encodeURIComponent(text)
  }
  catch {
    // The text was cut in the middle of a character.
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
      const isLinked = (source?: CitationSource) => Boolean(source?.url) && source?.url === address
      // Two searches may have found the same page, and each has quoted something else of it.
      const cited = sourceOf(sources, Number(properties.dataCited))
      delete properties.dataCited
      const source = isLinked(cited) ? cited : sources.find(isLinked)
      if (!source)
        return
      const { id = '', title = '', siteName = '', snippet = '', url = '' } = source
      delete properties.title
      Object.assign(properties, {
        dataSourceId: id,
        dataSourceIndex: String(sources.indexOf(source)),
        dataSourceTitle: title,
        dataSourceSiteName: siteName,
        dataSourceSnippet: inUri(snippet.length > SNIPPET_LENGTH ? `${snippet.slice(0, SNIPPET_LENGTH)}...` : snippet),
        dataSourceUrl: inUri(url),
      })
    })
  }
}

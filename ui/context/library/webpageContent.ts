import type { SocialMetadata, WebContentInfo } from '#shared/web/webContent.ts'
import type { AttachmentMetadata } from '#ui/data/schema/schema.ts'
import { isSamePage } from '#shared/web/isSamePage.ts'

const MAX_SNIPPET = 420
/** A snippet is cut at the end of a sentence or word that comes after this. */
const MIN_CUT = 120

/** A snippet is made from so many characters at the beginning. */
const MAX_SEARCHED = 5000
/** A tag or link that the cut has left open. What only begins like one, as "i<n" and "[0, 1)" do, is text. */
const CUT_MARKUP = /(?:<[a-z][^<>]*=["'][^<>]*|<[a-z]\w*(?:\s+[\w-]*=?)?|\[[^\]]*\]\([^)]*)$/i

// Both patterns stop where the next picture begins: a page full of beginnings would freeze the screen for
// minutes. And they take letters in runs, not one by one: a picture within its own address has millions.
const MARKDOWN_IMAGE = /!\[([^\]!]*(?:!(?!\[)[^\]!]*)*)\]\(([^)!]*(?:!(?!\[)[^)!]*)*)\)/g
const HTML_IMAGE = /<img\b[^<>]*(?:<(?!img)[^<>]*)*>/gi

const textOf = (value: unknown) => typeof value === 'string' && value.trim() ? value.trim() : undefined

/** Markup that would clutter a snippet, and what replaces it. */
const SNIPPET_MARKUP: [RegExp, string][] = [
  [/\[([^\]]*)\]\([^)]*\)/g, '$1'],
  [/\[([^\]]+)\]\[[^\]]*\]/g, '$1'],
  [/<[^>]+>/g, ' '],
  [/\\([[\]()])/g, '$1'],
  [/\(#cite_note-[^)]*\)/g, ' '],
  [/\[\s*(?:(?:\d+|[a-z]{1,3}|citation needed|note \d+|clarification needed|[a-z0-9]{1,4})\s*)?\]/gi, ' '],
  [/[*_`~]+/g, ' '],
  [/\s+/g, ' '],
  [/ ([,.;:!?])/g, '$1'],
]

/** Pictures alone, or nothing at all: login forms and pages made by scripts come like this. */
export function isBlankPage({ content, contentFormat }: Pick<WebContentInfo, 'content' | 'contentFormat'>): boolean {
  const text = contentFormat === 'html'
    ? content.replace(/<[^>]+>|&nbsp;/g, '')
    : content.replace(MARKDOWN_IMAGE, '$1').replace(/\[\s*\]\([^)[]*\)|[#*_|>-]/g, '')
  return !text.trim()
}

/** A short plain text out of whatever a page says about itself. */
export function cleanWebpageSnippet(value: unknown): string | undefined {
  const whole = textOf(value)?.replace(MARKDOWN_IMAGE, '$1') ?? ''
  const searched = whole.length > MAX_SEARCHED ? whole.slice(0, MAX_SEARCHED).replace(CUT_MARKUP, '') : whole
  const text = SNIPPET_MARKUP.reduce((rest, [markup, replacement]) => rest.replace(markup, replacement), searched).trim()
  if (text.length <= MAX_SNIPPET)
    return text || undefined
  const start = text.slice(0, MAX_SNIPPET)
  const sentenceEnd = Math.max(...['. ', '! ', '? '].map(end => start.lastIndexOf(end)))
  if (sentenceEnd >= MIN_CUT)
    return start.slice(0, sentenceEnd + 1).trim()
  const wordEnd = start.lastIndexOf(' ')
  return `${(wordEnd >= MIN_CUT ? start.slice(0, wordEnd) : start).trim()}…`
}

function targetOfImage(target: string): string {
  const text = target.trim()
  return text.startsWith('<') ? text.slice(1, text.indexOf('>')) : text.split(/\s/)[0]!.replace(/^["']|["']$/g, '')
}

const extractMarkdownImageUrls = (text: string): string[] => [...text.matchAll(MARKDOWN_IMAGE)].map(([, , target]) => targetOfImage(target!)).filter(Boolean)

function extractSrcAttributeValue(tag: string): string | undefined {
  const [, quoted, singleQuoted, plain] = /(?<![\w-])src\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))/i.exec(tag) ?? []
  return (quoted ?? singleQuoted ?? plain) || undefined
}

/** How likely an address is the picture that a page is about, and no button or badge. */
export function scoreImageUrl(address: string): number {
  const url = address.toLowerCase()
  const [, width, height] = /(?:^|[/_-])(\d{1,4})x(\d{1,4})(?=[/_.-]|$)/.exec(url) ?? []
  const side = width ? Math.min(Number(width), Number(height)) : undefined
  return (/\.(?:jpe?g|png|webp|avif|gif)(?=[?#]|$)/.test(url) ? 4 : /\.svg(?=[?#]|$)/.test(url) ? -2 : 0)
    + (/[/_-](?:thumb|images?|media)[/_-]/.test(url) ? 2 : 0)
    + (/icon|logo|avatar|sprite|emoji|badge|pixel/.test(url) ? -5 : 0)
    + (side === undefined ? 0 : side <= 96 ? -4 : side >= 250 ? 2 : 0)
    + (/[?&]w(?:idth)?=\d+/.test(url) ? 1 : 0)
}

function toWebAddress(address: unknown, base?: string): string | undefined {
  const text = textOf(address)
  const url = text && URL.parse(text, textOf(base))
  return url && /^https?:$/.test(url.protocol) && !isSamePage(url.href, textOf(base)) ? url.href : undefined
}

function pickPrimaryImageUrl({ rawContent, pageUrl }: { rawContent: string, pageUrl?: string }): string | undefined {
  const sources = [...extractMarkdownImageUrls(rawContent), ...(rawContent.match(HTML_IMAGE) ?? []).map(extractSrcAttributeValue)]
  const addresses = [...new Set(sources.flatMap(source => toWebAddress(source, pageUrl) ?? []))]
  return addresses.sort((a, b) => scoreImageUrl(b) - scoreImageUrl(a))[0]
}

function normalizeSocialCard(card: SocialMetadata | undefined): SocialMetadata | undefined {
  const values = {
    title: textOf(card?.title),
    description: cleanWebpageSnippet(card?.description),
    image: toWebAddress(card?.image, card?.url),
    url: textOf(card?.url),
  }
  return Object.values(values).some(Boolean) ? values : undefined
}

/** The first paragraph that is long enough to say something. */
function describeContent(content: string) {
  return content.split(/\n\s*\n/).values().filter(part => !/^\s*(?:[#\-*|>]|```)/.test(part)).map(cleanWebpageSnippet).find(part => part && part.length >= 60)
}

/** A page as its attachment stores it: a text for models, and what the library shows of it. */
export function buildWebpageAttachmentContent(page: Partial<WebContentInfo>): { metadata: AttachmentMetadata & { title: string }, content: string } {
  const content = textOf(page.content) ?? ''
  const openGraph = normalizeSocialCard(page.openGraph)
  const twitter = normalizeSocialCard(page.twitter)
  const ownImage = pickPrimaryImageUrl({ rawContent: content, pageUrl: page.url }) ?? toWebAddress(page.thumbnailUrl, page.url)
  const primaryImage = ownImage ?? openGraph?.image ?? twitter?.image
  const thumbnailDataUrl = textOf(page.thumbnailDataUrl)
  const title = textOf(page.title) ?? 'Webpage'
  const description = cleanWebpageSnippet(page.description) ?? openGraph?.description ?? twitter?.description ?? describeContent(content)
  const metadata = {
    title,
    description,
    url: page.url,
    thumbnailUrl: primaryImage,
    thumbnailDataUrl: thumbnailDataUrl?.startsWith('data:image/') ? thumbnailDataUrl : undefined,
    openGraph,
    twitter,
  }
  if (page.contentFormat === 'html')
    return { metadata, content }

  const facts = { 'Title': title, 'Description': description, 'URL': textOf(page.url), 'OG Image': openGraph?.image, 'Twitter Image': twitter?.image }
  // Most addresses stand in the text already.
  const named = new Set(content.match(/https?:[^\s<>)]+/g))
  const links = Object.entries(page.links ?? {}).flatMap(([label, address]) => named.has(address) ? [] : [`- [${label}](${address})`])
  const showsImage = extractMarkdownImageUrls(content).length > 0 || content.match(HTML_IMAGE)
  const blocks = [
    ['Key Metadata:', ...Object.entries(facts).flatMap(([name, value]) => value ? [`- ${name}: ${value}`] : [])].join('\n'),
    primaryImage && !showsImage && `![Primary image](${primaryImage})`,
    content,
    links.length > 0 && ['Links:', ...links].join('\n'),
  ]
  return { metadata, content: blocks.filter(Boolean).join('\n\n') }
}

import type { WebContentInfo } from '#shared/web/webContent.ts'
import type { DefuddleFetchOptions } from './extractionOptions.ts'
import { Defuddle } from 'defuddle/node'
import { toHtml } from 'hast-util-to-html'
import { parseHTML } from 'linkedom'
import rehypeParse from 'rehype-parse'
import { unified } from 'unified'
import { decodePage } from '#shared/web/decodePage.ts'
import { markMatter, prepareForPackage, readText } from './pageMatter.ts'
import { collectContentLinks, resolveDocumentThumbnailUrl, resolveSocialMetadata } from './pageMetadata.ts'
import { kindOfPage, nameInAddress } from './pageText.ts'

export interface LoadedPage {
  bytes: Uint8Array
  contentType: string
  /** The page's address after all redirects. */
  address: string
}

export interface ExtractionWishes { contentFormat: 'markdown' | 'html', options: DefuddleFetchOptions }

export type ExtractedPage = Omit<WebContentInfo, 'url' | 'description' | 'thumbnailDataUrl'> & {
  description?: string
  author?: string
  /** The address to which the page sends browsers on, if it says little itself. */
  leadsTo?: string
}

/** More than the form of a login holds, or a note that the page needs scripts. */
const MANY_LETTERS = 300

const FIELDS = 'input[type="password"], input[type="email"], input[type="text"], input:not([type])'

/** Pages made by scripts often have no form: the login is then what holds both name and password. */
function findLogin(field: Element): Element | null {
  let box = field.closest('form') ?? field.parentElement
  while (box && !box.matches('form, body') && box.querySelectorAll(FIELDS).length < 2)
    box = box.parentElement
  return box?.matches('body') ? null : box
}

/** Takes the login out of the page and answers the part where it stood. Many pages also have one in their head or in a window of its own. */
function takeOutLogin(document: Document): Element | null | undefined {
  const fields = [...document.querySelectorAll('input[type="password"], input[autocomplete~="username"]')]
    .filter(field => !field.closest('[hidden], [aria-hidden="true"], dialog, header, nav, aside, footer'))
  const place = fields[0]?.closest('main, body')
  for (const field of fields) {
    const login = findLogin(field)
    // Some servers wrap the whole page into one form.
    const isAlone = login && login.textContent!.trim().length < MANY_LETTERS
    ;(isAlone ? login : field).remove()
  }
  return place
}

/** More words than a page has beside its login. A question in a forum with its answer has more. */
const MANY_WORDS = 25

function hasManyWords(text: string): boolean {
  const words = new Intl.Segmenter(undefined, { granularity: 'word' }).segment(text.slice(0, 2000))
  return [...words].filter(({ isWordLike }) => isWordLike).length >= MANY_WORDS
}

/** Removes notes that a page needs scripts, which are no text of the page. Other <noscript> elements hold its pictures, or, in forums, all of its text. */
function forgetScriptNotes(document: Document): void {
  for (const note of document.querySelectorAll('noscript')) {
    if (note.textContent!.trim().length >= MANY_LETTERS)
      note.replaceWith(...note.childNodes)
    else if (!/<img\s/i.test(note.innerHTML))
      note.remove()
  }
}

/** Some sites ask whether a person reads, or for cookies, before they show anything. */
const GATES = 'form[action*="/errors/validateCaptcha"], iframe[src*="_Incapsula_Resource"]'
const isGate = (document: Document, address: string): boolean => document.querySelector(GATES) !== null || /^consent\.[^.]+\./.test(new URL(address).host)

/** In seconds. A page that leads on later is meant to be read before, or only loads itself anew. */
const SOON = 5

/** Where a mark in the page leads browsers on. Within <noscript>, one of the same site leads to a note that scripts are needed. */
function findNextAddress(document: Document, address: string): string | undefined {
  const { href, host } = new URL(address)
  for (const mark of document.querySelectorAll('meta[http-equiv="refresh" i]')) {
    const content = mark.getAttribute('content') ?? ''
    const [, , quoted, plain] = /[;,]\s*(?:url\s*=\s*)?(?:(["'])(.*?)(?:\1|$)|(.*))/i.exec(content) ?? []
    const target = (quoted ?? plain)?.trim()
    const next = target ? URL.parse(target, address) : undefined
    // Pages that open an app are read as they are.
    if (next && /^https?:$/.test(next.protocol) && next.href !== href && Number.parseFloat(content) <= SOON && (next.host !== host || !mark.closest('noscript')))
      return next.href
  }
  return undefined
}

/** Whether the user's selector finds something here. */
function isIn(document: Document, selector: string | undefined): selector is string {
  try {
    return selector !== undefined && document.querySelector(selector) !== null
  }
  catch {
    return false
  }
}

/** Readings of Japanese words stand between their letters. */
function forgetReadings(document: Document): void {
  document.querySelectorAll('rt, rp').forEach(reading => reading.remove())
  document.querySelectorAll('ruby').forEach(word => word.replaceWith(...word.childNodes))
}

/** The readable part of a page. A large one may take long. */
export async function extractPage(page: LoadedPage, { contentFormat, options }: ExtractionWishes): Promise<ExtractedPage> {
  const text = await decodePage(page.bytes, page.contentType)
  if (text.startsWith('%PDF-'))
    throw new Error('It is no page to read but "application/pdf"')
  if (kindOfPage(page.contentType) === 'text') {
    const content = contentFormat === 'html' ? `<pre>${text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</pre>` : text.trim()
    return { title: nameInAddress(page.address), content, links: {}, contentFormat }
  }

  const { document } = parseHTML(completeMarkup(text))
  const hasGate = isGate(document, page.address)
  const next = findNextAddress(document, page.address)
  forgetScriptNotes(document)
  forgetReadings(document)
  const loginPlace = takeOutLogin(document)
  const isLogin = loginPlace ? !hasManyWords(readText(loginPlace)) : false
  prepareForPackage(document)
  const contentSelector = isIn(document, options.contentSelector) ? options.contentSelector : markMatter(document)
  // `useAsync` may ask services of others when the page itself says little.
  const found = await Defuddle(document, page.address, {
    ...options,
    contentSelector,
    markdown: false,
    separateMarkdown: contentFormat === 'markdown',
    useAsync: false,
  })
  const html = typeof found.content === 'string' ? found.content.trim() : ''
  const main = parseHTML(`<!doctype html><html><body><main>${html}</main></body></html>`).document.querySelector('main')!
  const isShort = !hasManyWords(main.textContent!)
  // The text that was asked for lies behind the gate or the login.
  const isShut = hasGate || isLogin || (loginPlace && isShort)
  return {
    title: found.title || '',
    description: found.description || undefined,
    author: found.author || undefined,
    content: isShut ? '' : withoutInlinePictures(contentFormat === 'html' ? html : found.contentMarkdown?.trim() ?? ''),
    links: collectContentLinks(main, page.address),
    contentFormat,
    leadsTo: isShort ? next : undefined,
    thumbnailUrl: resolveDocumentThumbnailUrl(document, page.address),
    openGraph: resolveSocialMetadata(document, page.address, 'openGraph'),
    twitter: resolveSocialMetadata(document, page.address, 'twitter'),
  }
}

/** Pictures that lie in the page itself would reach models as a book of letters. */
function withoutInlinePictures(text: string): string {
  return text.replace(/!\[(?:\\.|[^\]\\]){0,1000}\]\((?:<data:[^>]*>|data:[^)\\]*(?:\\.[^)\\]*)*)\)/gi, '').replace(/<img\s[^>]*?\bsrc="data:[^"]*"[^>]*>/gi, '')
}

/** Authors may leave out the outermost elements, which browsers add and the fast parser does not. Those that close them too early would lose what follows. */
function completeMarkup(text: string): string {
  const isComplete = ['html', 'head', 'body'].every(name => new RegExp(`<${name}[\\s>]`, 'i').test(text))
  return isComplete ? text.replace(/<\/(?:body|html)\s*>/gi, '') : toHtml(unified().use(rehypeParse).parse(text))
}

/*
 * Puts a page's description, preview tags, canonical link and structured data into the document
 * head, and takes them out again when the calling scope ends. The public address is worked out
 * first, because the canonical link, the preview image and the structured data depend on it;
 * without one, those parts are left out and the rest still appears. The tags are built once from
 * the values at the call, so later changes to the page object do not reach them.
 */
import { onScopeDispose } from 'vue'
import { addressOf, hasAddress } from '#shared/addresses.ts'
import { usePageTitle } from '#ui/kit/usePageTitle.ts'

export interface CalculatorPageSeo {
  title: string
  description: string
  /** The page's address below that of the program. */
  path: string
  faqs?: { question: string, answer: string }[]
}

const PRODUCT = 'Vorn Studio'
const SCHEMA = 'https://schema.org'

/** The public address of the pages; absent if there is none. */
const baseAddress = () => (['webApp', 'website'] as const).filter(hasAddress).map(addressOf)[0]

/**
 * `base` and `url` may be undefined: `JSON.stringify` drops such properties, so the output simply
 * lacks them.
 */
function structuredData({ title, description, faqs = [] }: CalculatorPageSeo, base: string | undefined, url: string | undefined): object[] {
  const page = {
    '@context': SCHEMA,
    '@type': 'WebApplication',
    'name': title,
    description,
    'applicationCategory': 'DeveloperApplication',
    'operatingSystem': 'Web',
    url,
    'publisher': { '@type': 'Organization', 'name': PRODUCT, 'url': base },
  }
  const questions = {
    '@context': SCHEMA,
    '@type': 'FAQPage',
    'mainEntity': faqs.map(({ question, answer }) => ({ '@type': 'Question', 'name': question, 'acceptedAnswer': { '@type': 'Answer', 'text': answer } })),
  }
  // Without questions the second object is left out, rather than announcing a question page with
  // an empty list.
  return faqs.length ? [page, questions] : [page]
}

function element(tag: string, attributes: Record<string, string>, text = ''): HTMLElement {
  const created = document.createElement(tag)
  Object.entries(attributes).forEach(([name, value]) => created.setAttribute(name, value))
  // Set as text and not parsed as HTML, so markup inside an answer stays part of the JSON and
  // cannot end the script element early.
  created.textContent = text
  return created
}

/** Tells search engines and previews about the page for as long as it is open. */
export function useCalculatorPageSeo(page: CalculatorPageSeo): void {
  const base = baseAddress()
  // Leading slashes go, so '/context-explorer' and 'context-explorer' lead to the same address.
  const url = base && `${base}/${page.path.replace(/^\/+/, '')}`
  const image = base && `${base}/icon.svg`
  const handle = hasAddress('socialProfile') ? `@${addressOf('socialProfile').split('/').at(-1)!.replace(/^@/, '')}` : undefined
  const title = `${page.title} - ${PRODUCT}`
  const { description } = page

  const named = {
    description,
    'robots': 'index, follow',
    'twitter:card': 'summary',
    'twitter:title': title,
    'twitter:description': description,
    'twitter:image': image,
    'twitter:site': handle,
    'twitter:creator': handle,
  }
  const openGraph = { 'og:title': title, 'og:description': description, 'og:url': url, 'og:type': 'website', 'og:image': image }
  // Open Graph tags carry their name in `property`, the others in `name`, hence the parameter. An
  // empty or undefined content yields no tag at all.
  const metaTags = (attribute: string, contents: Record<string, string | undefined>) =>
    Object.entries(contents).flatMap(([name, content]) => content ? [element('meta', { [attribute]: name, content })] : [])

  const added = [
    ...metaTags('name', named),
    ...metaTags('property', openGraph),
    ...url ? [element('link', { rel: 'canonical', href: url })] : [],
    element('script', { type: 'application/ld+json' }, JSON.stringify(structuredData(page, base, url))),
  ]
  usePageTitle(() => page.title)
  document.head.append(...added)
  // Removes exactly the elements created by this call, so tags from elsewhere in the head stay.
  onScopeDispose(() => added.forEach(tag => tag.remove()))
}

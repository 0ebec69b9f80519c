import { COLLAPSING_TAG_NAMES } from './collapsingTags.ts'
import { MARKDOWN_SANITIZE_SCHEMA } from './sanitizeSchema.ts'

/** Their content stays without them: they only dress it, or frame a whole page. */
const UNWRAPPED_TAGS = 'abbr address article aside audio bdi bdo big body caption center cite col colgroup dfn figcaption figure font footer head header html main mark nav nobr picture small source track u video wbr'
const MARKUP_TAGS = new Set([...MARKDOWN_SANITIZE_SCHEMA.tagNames ?? [], ...UNWRAPPED_TAGS.split(' ')])

/** Whether a tag is markup. `Vec<T>`, `Box<P>` and `<your-name>` are words. */
export function isMarkupTag(name: string): boolean {
  const tag = name.toLowerCase()
  return COLLAPSING_TAG_NAMES.includes(tag) || (MARKUP_TAGS.has(tag) && (name === tag || (name.length > 1 && name === name.toUpperCase())))
}

/** Markup with all other tags as text. */
export function escapeOtherTags(markup: string): string {
  return markup.replace(/<(?=[?!]|\/?([a-z][^\s/>]*))/gi, (sign, name: string | undefined, at: number) => (name ? isMarkupTag(name) : markup.startsWith('<!--', at)) ? sign : '&lt;')
}

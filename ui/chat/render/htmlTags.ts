import { COLLAPSING_TAG_NAMES } from './collapsingTags.ts'
import { MARKDOWN_SANITIZE_SCHEMA } from './sanitizeSchema.ts'

/** These tags go and their content stays: they only dress it, or frame a whole page. */
const UNWRAPPED_TAGS = 'abbr address article aside audio bdi bdo big body caption center cite col colgroup dfn figcaption figure font footer head header html main mark nav nobr picture small source track video wbr'
const MARKUP_TAGS = new Set([...MARKDOWN_SANITIZE_SCHEMA.tagNames ?? [], ...UNWRAPPED_TAGS.split(' ')])

/** Whether a tag is markup. `Vec<T>`, `Box<P>` and `<your-name>` are words. */
export function isMarkupTag(name: string): boolean {
  const tag = name.toLowerCase()
  return COLLAPSING_TAG_NAMES.includes(tag) || (MARKUP_TAGS.has(tag) && (name === tag || (name.length > 1 && name === name.toUpperCase())))
}

const TAG = /<(\/?)([a-z][^\s/>]*)((?:[\s/](?:"[^"]*"|'[^']*'|[^"'>])*)?)>/gi
const VALUE = /[^\s=]+\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'>]+)/g
const BARE_ATTRIBUTES = ['checked', 'compact', 'controls', 'disabled', 'hidden', 'nowrap', 'open', 'reversed']
const VOID_TAGS = ['br', 'col', 'hr', 'img', 'input', 'source', 'track', 'wbr']
/** Void tags that mean something without attributes. */
const BREAKS = ['br', 'hr', 'wbr']
/** Within markup these tags end where the next one begins. */
const SELF_ENDING = ['colgroup', 'dd', 'dt', 'li', 'p', 'tbody', 'td', 'tfoot', 'th', 'thead', 'tr']

/** Parts of a drawing. Elsewhere, files for translators mark pieces of a sentence so. */
const DRAWN_TAGS = ['g', 'path']

function hasBareWords(attributes: string) {
  return attributes.replace(VALUE, ' ').match(/[^\s/]+/g)?.some(word => !BARE_ATTRIBUTES.includes(word.toLowerCase())) === true
}

/** The places of tags that somebody only wrote about: "if a<b and c>d", "an <img> tag", "a <p> that nothing ends". */
function findMentionedTags(pieces: readonly { value: string }[], isGrowing: boolean): Set<number>[] {
  const mentioned = pieces.map(() => new Set<number>())
  const open: { name: string, piece: number, at: number }[] = []
  pieces.forEach(({ value }, piece) => {
    const isAlone = /^<[^<>]*>$/.test(value)
    for (const { index: at, 1: closing, 2: written, 3: attributes } of value.matchAll(TAG)) {
      const name = written!.toLowerCase()
      if (COLLAPSING_TAG_NAMES.includes(name))
        continue
      if (DRAWN_TAGS.includes(name) && !open.some(tag => tag.name === 'svg')) {
        mentioned[piece]!.add(at)
        continue
      }
      const opening = open.findLastIndex(tag => tag.name === name)
      if (closing)
        open.splice(opening, opening < 0 ? 0 : 1)
      else if (hasBareWords(attributes!) || (VOID_TAGS.includes(name) && !BREAKS.includes(name) && !attributes!.trim()))
        mentioned[piece]!.add(at)
      // Outside of SVG the slash ends nothing: "<b/>" in a sentence would make the rest bold.
      else if (attributes!.endsWith('/') && open.some(tag => tag.name === 'svg'))
        continue
      else if (!VOID_TAGS.includes(name) && (isAlone || !SELF_ENDING.includes(name)))
        open.push({ name, piece, at })
    }
  })
  // In a growing text the end of a tag may still come.
  if (!isGrowing)
    open.forEach(({ piece, at }) => mentioned[piece]!.add(at))
  return mentioned
}

/** Leaves markup in the pieces of one text and turns all other tags into words. */
export function escapeOtherTags(pieces: readonly { value: string }[], isGrowing: boolean): void {
  const mentioned = findMentionedTags(pieces, isGrowing)
  pieces.forEach((piece, index) => {
    const markup = piece.value
    piece.value = markup.replace(/<(?=[?!]|\/?([a-z][^\s/>]*))/gi, (sign, name: string | undefined, at: number) => {
      const isMarkup = name ? isMarkupTag(name) && !mentioned[index]!.has(at) : markup.startsWith('<!--', at)
      return isMarkup ? sign : '&lt;'
    })
  })
}

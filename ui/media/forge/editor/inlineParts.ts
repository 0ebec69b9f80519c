import type { Node as DocumentNode } from '@tiptap/pm/model'
import { Mark, Node, nodeInputRule } from '@tiptap/core'
import { DOMSerializer } from '@tiptap/pm/model'
import { t } from '#ui/core/i18n/i18n.ts'

export const shifted = ['sup', 'sub'].map(tag => Mark.create({ name: tag, parseHTML: () => [{ tag }], renderHTML: () => [tag, 0] }))
/** The reading above a word. Text typed behind the word does not belong to it. */
export const readings = ['ruby', 'rt', 'rp'].map(tag =>
  Mark.create({
    name: tag,
    inclusive: false,
    parseHTML: () => [{ tag }, { tag: `span[data-reading=${tag}]` }],
    renderHTML: () => [tag, { 'data-markup': '' }, 0],
  }),
)

/** A formula's source stands beside its drawing, or alone if it could not be read. */
const formulaOf = (element: HTMLElement): string => (element.querySelector('annotation') ?? element.querySelector('code') ?? element).textContent.trim()

/** Reads a formula that was copied from a message, with its dollar signs. An `annotation` of another page has none, and remains text. */
function readCopiedFormula({ textContent }: HTMLElement) {
  const [, sign, formula] = /^(\$\$?)([^$][\s\S]*)\1$/.exec(textContent) ?? []
  return formula ? { formula: formula.trim(), isDisplay: sign === '$$' } : false
}

/** Typed as in messages. Prices stay text; so does "$2x$", behind which a digit may still follow. */
const TYPED_FORMULA = /(?:^|[\s(])(\$(?!\d[^\\^_=]*\$)([^\s$](?:[^$]*[^\s$])?)\$)$/

/** A formula, drawn as in messages. */
export const formula = Node.create({
  name: 'formula',
  group: 'inline',
  inline: true,
  atom: true,
  addAttributes: () => ({ formula: { default: '', rendered: false }, isDisplay: { default: false, rendered: false } }),
  parseHTML: () => [
    { tag: '.katex-display', priority: 60, getAttrs: element => ({ formula: formulaOf(element), isDisplay: true }) },
    { tag: '.katex, span.math-error', getAttrs: element => ({ formula: formulaOf(element) }) },
    { tag: 'annotation', getAttrs: readCopiedFormula },
  ],
  addInputRules() {
    return [nodeInputRule({ find: TYPED_FORMULA, type: this.type, getAttributes: ([,, formula]) => ({ formula }) })]
  },
  renderHTML({ node: { attrs } }) {
    const [name, sign] = attrs.isDisplay ? ['katex-display', '$$'] : ['katex', '$']
    return ['span', { class: name }, sign, ['annotation', attrs.formula as string], sign]
  },
  addNodeView: () => ({ node: { attrs } }) => {
    const dom = Object.assign(document.createElement('span'), { textContent: attrs.formula as string })
    void Promise.all([import('#ui/chat/render/typesetMath.ts'), import('katex/dist/katex.min.css')])
      .then(([{ typesetMath }]) => dom.innerHTML = typesetMath(attrs.formula as string, attrs.isDisplay as boolean))
      // The formula stays as it was written.
      .catch(() => dom.classList.add('font-mono'))
    return { dom }
  },
})

const isOwn = (address: string): boolean => address.startsWith('data:') || address.startsWith('blob:')

/** A picture. One from another site is only named, here as in messages: its address can carry what the conversation said. */
export const picture = Node.create({
  name: 'picture',
  group: 'inline',
  inline: true,
  atom: true,
  addAttributes: () => ({
    // Word names its pictures by their places on the disk, with the user's name.
    src: { default: '', rendered: false, parseHTML: element => element.getAttribute('src')?.replace(/^file:.*[\\/]/is, '') },
    // Else the editor would make a number of "1", which it cannot draw.
    alt: { default: '', rendered: false, parseHTML: element => element.getAttribute('alt') },
  }),
  parseHTML: () => [
    { tag: 'img[src]', getAttrs: element => ({ src: element.getAttribute('src'), alt: element.getAttribute('alt') ?? '' }) },
    { tag: 'button.remote-picture', getAttrs: ({ dataset }) => ({ src: dataset.picture, alt: dataset.alt ?? '' }) },
  ],
  renderHTML({ node: { attrs } }) {
    const { src, alt } = attrs as { src: string, alt: string }
    if (isOwn(src))
      return ['img', { src, alt }]
    const site = URL.parse(src, 'file:')?.host || src
    return [
      'button',
      { 'type': 'button', 'class': 'remote-picture', 'data-picture': src, 'data-alt': alt },
      ['span', { class: 'remote-picture-site' }, t('forge.pictureFrom', { site })],
      ['span', alt],
    ]
  },
  // A click puts the picture in place of its button, which must not look like a change of the text.
  addNodeView: () => ({ node }) => {
    const dom = document.createElement('span')
    dom.append(DOMSerializer.renderSpec(document, node.type.spec.toDOM!(node)).dom)
    return { dom }
  },
})

/** Drawn parts as they are copied into plain text. */
export function plainTextOf({ type: { name }, attrs }: DocumentNode): string {
  if (name === 'formula')
    return attrs.isDisplay ? `$$${attrs.formula}$$` : `$${attrs.formula}$`
  if (name === 'picture')
    return String(attrs.alt || (isOwn(attrs.src as string) ? '' : attrs.src))
  return name === 'hardBreak' ? '\n' : ''
}

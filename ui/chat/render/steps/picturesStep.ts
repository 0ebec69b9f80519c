import type { Root } from 'hast'
import { visit } from 'unist-util-visit'
import { element } from '../codeBlockParts.ts'
import { renderingText } from '../renderingTexts.ts'

/** The page's own address begins with one or the other, and "http:a.com" leads elsewhere only from the second. */
const OWN = ['http://page.invalid', 'https://page.invalid']

/** The site that a picture would be fetched from; nothing for the page's own. Read as browsers do, which take "/\" for "//". */
const siteOf = (address: string): string | undefined => OWN.map(own => URL.parse(address, own)).find((url, index) => url?.origin !== OWN[index])?.host

/** A picture from elsewhere comes only when the reader asks for it: its address can carry what the conversation said. */
export function picturesStep() {
  return (tree: Root): void => visit(tree, 'element', (picture, index, parent) => {
    if (picture.tagName !== 'img' || !parent || index === undefined)
      return
    const { src = '', alt = '' } = picture.properties
    const site = siteOf(String(src))
    if (!site)
      return
    parent.children[index] = element(
      'button',
      { type: 'button', className: ['remote-picture'], dataPicture: String(src), dataAlt: String(alt), dataHint: String(src) },
      element('span', { className: ['remote-picture-site'] }, renderingText('pictureFrom', { host: site })),
      ...alt ? [element('span', {}, String(alt))] : [],
    )
  })
}

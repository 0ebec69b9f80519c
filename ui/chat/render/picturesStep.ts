import type { Root } from 'hast'
import { visit } from 'unist-util-visit'
import { element } from './codeBlockParts.ts'
import { renderingText } from './renderingTexts.ts'

const OWN = 'http://page.invalid'

/** The site that a picture would be fetched from; nothing for the page's own. Read as browsers do, which take "/\" for "//". */
function siteOf(address: string): string | undefined {
  const { origin, host } = URL.parse(address, OWN) ?? {}
  return origin === OWN ? undefined : host
}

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

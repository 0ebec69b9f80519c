import { strToU8, zipSync } from 'fflate'
import { expect, it } from 'vitest'
import { readDocument } from './readDocument.ts'

const ARTICLE = `<html><head><style>p { color: red }</style><script>track("page")</script></head><body><!-- ad --><p>Die Speiser&ouml;hre, <ruby>食<rp>(</rp><rt>しょく</rt><rp>)</rp>道<rt>どう</ruby>. <rt-text>${'Sie verbindet Rachen und Magen. '.repeat(20)}</rt-text></p></body></html>`
const SHORT_PAGE = `<html><body><script>track("page")</script async><p>${'Ab 9 Uhr. '.repeat(20)}</p></body></html>`
const START_PAGE = '<html><body><div id="app"></div><script src="/app.js"></script></body></html>'

it.each([
  ['a saved page as it is shown', 'a.html', ARTICLE, true, /^Die Speiseröhre, 食道\. Sie [^<{]+$/],
  ['a short page whose script ends in an odd way', 'a.html', SHORT_PAGE, true, /^(?:Ab 9 Uhr\. ?)+$/],
  ['the start page of a program as it is written', 'a.htm', START_PAGE, true, /src="\/app\.js"/],
  ['an attached page as it is written', 'a.html', ARTICLE, false, /Speiser&ouml;hre/],
  ['other texts as they stand', 'a.md', ARTICLE, true, /Speiser&ouml;hre/],
])('reads %s, also in an archive', async (_, name, text, asShown, expected) => {
  for (const [file, bytes] of [[name, strToU8(text)], ['all.zip', zipSync({ [name]: strToU8(text) })]] as const) {
    const pieces = await Array.fromAsync((await readDocument(bytes, file, { asShown })).pieces)
    expect(pieces.find(({ content }) => expected.test(content.trim()))).toBeDefined()
  }
})

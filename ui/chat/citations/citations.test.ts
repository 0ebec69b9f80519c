/*
 * Renders markdown with the citations module and compares the text, with links written as <label>.
 */
import { expect, it } from 'vitest'
import { renderMarkdown } from '../render/renderMarkdown.ts'

/**
 * The first two are cited by their place, 1 and 2. The third has the number 7, so [3] finds no
 * source.
 */
const sources = [{ url: 'https://a.example', siteName: 'a.example' }, { url: 'https://b.example', siteName: 'b.example' }, { number: 7, url: 'https://c.example', siteName: 'c.example' }]

it.each([
  ['Said [1] and [7], not [3].', 'Said <a.example> and <c.example>, not [3].'],
  ['95% CI [2, 4] of [1998, 2004]', '95% CI [<2>, 4] of [1998, 2004]'],
  ['Said [Sources 1, 9] and [1、7].', 'Said <a.example> [9] and [<1>、<7>].'],
  ['گفت [۱] و [۱، ۲].', 'گفت <a.example> و [<۱>، <۲>].'],
  ['Said [1][2] in grid[5][6].', 'Said <a.example> <b.example> in grid[5][6].'],
])('shows %j with links to its sources', async (markdown, shown) => {
  const { html } = await renderMarkdown({ markdown, modules: ['citations'], isDollarText: false, texts: {} as never, codeTheme: '', sources })
  // Links get other brackets first, so that removing the remaining tags spares them.
  expect(html.replace(/<a [^>]*>(.*?)<\/a>/g, '‹$1›').replace(/<[^>]*>/g, '').trim().replace(/‹/g, '<').replace(/›/g, '>')).toBe(shown)
})

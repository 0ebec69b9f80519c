/*
 * Pins down which texts pass as web addresses and what is read from them: domain, link, icon and
 * video id. The functions parse without a base address, so a text without a scheme yields nothing.
 */
import { expect, it } from 'vitest'
import { buildFaviconUrl, domainFromURL, toSafeLinkHref } from './webAddresses.ts'
import { parseYouTubeVideoId } from './youTubeLinks.ts'

it.each([
  ['https://www.example.org/a', 'example.org'],
  ['https://www2.example.org/a', 'www2.example.org'],
  ['/c/t/new', null],
  ['example.org/a', null],
  ['mailto:someone@example.org', null],
  ['', null],
])('finds the domain of "%s"', (address, domain) => {
  expect(domainFromURL(address)).toBe(domain)
})

it('links to web pages only', () => {
  expect(toSafeLinkHref('https://example.org/?q=1')).toBe('https://example.org/?q=1')
  // Parsing drops the blank before "javascript:", so the scheme is still recognised.
  for (const address of [' javascript:alert(1)', 'file:///etc/passwd', 'data:text/html,x', '//example.org'])
    expect([toSafeLinkHref(address), buildFaviconUrl(address)]).toEqual([undefined, undefined])
})

// An id has exactly 11 characters: "abc_DEF-12" is one short.
it.each([
  ['https://www.youtube.com/watch?v=abc_DEF-123', 'abc_DEF-123'],
  ['https://youtu.be/abc_DEF-123?t=4', 'abc_DEF-123'],
  ['https://youtube.com/live/abc_DEF-123/chat', 'abc_DEF-123'],
  ['https://youtube.com/watch?v=abc_DEF-12', undefined],
  ['https://m.youtube.com/watch?v=abc_DEF-123', undefined],
  ['https://youtube.com/embed/abc_DEF-123', undefined],
  ['ftp://youtu.be/abc_DEF-123', undefined],
  ['abc_DEF-123', undefined],
])('finds the video of %s', (address, id) => {
  expect(parseYouTubeVideoId(address)).toBe(id)
})

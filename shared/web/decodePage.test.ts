import { expect, it } from 'vitest'
import { decodePage } from './decodePage.ts'

const RUSSIAN = 'Погода в Москве'
/** Of old Windows, whose letters follow the alphabet. */
const inCyrillic = (text: string) => Buffer.from([...text].map(letter => letter < 'А' ? letter.charCodeAt(0) : letter.charCodeAt(0) - 0x410 + 0xC0))
const nav = '<script>window.dataLayer = []</script><a class="navigation" href="/section/news">News</a>'

it.each([
  ['a feed by its first line', '<?xml version="1.0" encoding="ISO-8859-1"?><rss><title>Fähre</title></rss>', 'latin1', 'application/rss+xml', 'Fähre'],
  ['a feed that only claims to take two bytes a letter', '<?xml version="1.0" encoding="utf-16"?><rss><title>Fähre</title></rss>', 'utf8', 'text/xml', 'Fähre'],
  ['what the server says before what the page says', '<?xml version="1.0" encoding="ISO-8859-1"?><p>Fähre</p>', 'utf8', 'text/html; charset=utf-8', 'Fähre'],
  ['a mark before what the server says', '\uFEFF<p>Die Fähre fährt</p>', 'utf8', 'text/html; charset=ISO-8859-1', 'Die Fähre fährt'],
  ['a page that names nothing', `${nav}<p>Die Fähre fährt</p>`, 'latin1', 'text/html', 'Die Fähre fährt'],
  ['a page of today that names nothing', `${nav}<p>Die Fähre fährt</p>`, 'utf8', '', 'Die Fähre fährt'],
] as const)('reads %s', async (_, text, encoding, contentType, expected) => {
  expect(await decodePage(Buffer.from(text, encoding), contentType)).toContain(expected)
})

it('finds a few Russian words among much markup', async () => {
  expect(await decodePage(Buffer.concat([Buffer.from(`${nav.repeat(20)}<p>`), inCyrillic(RUSSIAN), Buffer.from('</p>')]), 'text/html')).toContain(`<p>${RUSSIAN}</p>`)
})

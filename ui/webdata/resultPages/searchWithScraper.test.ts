// @vitest-environment happy-dom
import type { SearchPageAnswer, SearchPageRequest } from '#shared/channels/webdata.ts'
import type { SearchInfo } from '../searchInfo.ts'
import { expect, it, vi } from 'vitest'
import { searchWithScraper } from './searchWithScraper.ts'

/**
 * The description has no class that the reader knows, so the snippet comes from the fallback: the
 * block's text `Onea.invalidAbout One` without the link's text `Onea.invalid` leaves `About One`.
 */
const googleBlock = (link: string, title: string) => `<div class="MjjYud"><div><a href="${link}"><h3>${title}</h3><cite>a.invalid</cite></a></div><div>About ${title}</div></div>`

/**
 * Besides good results, the pages hold entries that must not come through: a Google link back to
 * its own search, and a standalone Brave block. The double space in Brave's displayed link must
 * shrink to one.
 */
const pages = {
  google: `<div id="search"><div id="rso">${googleBlock('/url?q=https://a.invalid/1&sa=U', 'One')}${googleBlock('https://a.invalid/2', 'Two')}<a href="/search?q=more"><h3>More results</h3></a></div></div>`,
  googleEmpty: '<div id="search"><div id="rso"></div></div>',
  googleChanged: '<div id="search"><div id="rso"><section>Nobody knows this</section></div></div>',
  brave: `<div class="snippet"><a class="heading-serpresult" href="https://b.invalid/1"><div class="title">One</div><cite class="snippet-url">b.invalid  › page</cite></a><div class="snippet-description">About One</div></div>
    <div class="snippet standalone"><a href="https://b.invalid/2"><div class="title">Aside</div></a></div>`,
  ecosia: `<article data-test-id="organic-result"><a data-test-id="result-link" href="https://e.invalid/1"><h2 data-test-id="result-title">One</h2></a>
    <span data-test-id="result-source">e.invalid</span><p data-test-id="result-description">About One</p></article>`,
}

/** Answers by the host of the page that is asked for; what is asked comes back in `asked`. */
function desktop(answers: Record<string, string | SearchPageAnswer>) {
  // Filled in the order of the requests, and handed out before any search runs, so tests read it
  // after awaiting `search`.
  const asked: SearchPageRequest[] = []
  const fetchPage = vi.fn(async ({ q }: { q: string }) => {
    // Undoes the encoding step by step: base64 to bytes, bytes to UTF-8 text, text to JSON. With
    // `atob` alone the query `ü`, two bytes in UTF-8, would come back as two letters.
    const request = JSON.parse(new TextDecoder().decode(Uint8Array.from(atob(q), letter => letter.charCodeAt(0)))) as SearchPageRequest
    asked.push(request)
    const answer = answers[new URL(request.url).hostname.split('.').at(-2)!]!
    return typeof answer === 'string' ? { status: 200, body: answer } : answer
  })
  return { asked, search: (engine: string, info: SearchInfo = {}) => searchWithScraper(engine, { query: 'ü', info, num: 10 }, undefined, fetchPage) }
}

it.each([
  ['google', [{ url: 'https://a.invalid/1', title: 'One', snippet: 'About One' }, { url: 'https://a.invalid/2', title: 'Two' }]],
  ['brave', [{ url: 'https://b.invalid/1', title: 'One', snippet: 'About One', displayedLink: 'b.invalid › page' }]],
  ['ecosia', [{ url: 'https://e.invalid/1', title: 'One', snippet: 'About One' }]],
])('reads the results off a page of %s', async (engine, expected) => {
  const found = await desktop({ google: pages.google, brave: pages.brave, ecosia: pages.ecosia }).search(engine)
  // `toMatchObject` ignores further fields but compares the length of arrays, so a link or block
  // that should be left out would fail the test.
  expect(found).toMatchObject(expected)
})

it('tells an empty list from a page that it cannot read, a challenge and a missing network', async () => {
  expect(await desktop({ google: pages.googleEmpty }).search('google')).toEqual([])
  expect(await desktop({ brave: '<div id="results"></div>' }).search('brave')).toEqual([])
  // Google's list is there but holds nothing readable; the other two pages have no list at all.
  // Both must throw rather than pass for an empty result.
  for (const [engine, html] of [['google', pages.googleChanged], ['brave', '<p>Are you a person?</p>'], ['ecosia', '<p>Are you a person?</p>']] as const)
    await expect(desktop({ [engine]: html }).search(engine)).rejects.toThrow('no parseable search results')
  // Statuses 500 and 404 mean that no page was loaded; any other status but 200 is reported as a
  // challenge.
  await expect(desktop({ google: { status: 429, body: '' } }).search('google')).rejects.toThrow('Captcha or too many requests.')
  await expect(desktop({ google: { status: 500, body: '' } }).search('google')).rejects.toThrow('could not be loaded')
  // With `auto`, Google's failure is swallowed and Brave's single result is returned.
  expect(await desktop({ google: { status: 429, body: '' }, brave: pages.brave }).search('auto')).toHaveLength(1)
})

// Operators come in a fixed order: sites, before, after, extra operators, query. Domains that
// already hold `site:` stay untouched, Brave gets no dates, and an open end adds no operator. The
// end date is built from local time, because its ISO form may name another day in UTC while the
// expected day remains the 31st.
it.each<[string, SearchInfo, string]>([
  ['google', { limitByDomain: 'a.com', extraOperators: '-inurl:amp' }, 'site:a.com -inurl:amp ü'],
  ['google', { limitByDomain: 'site:gov OR site:edu' }, 'site:gov OR site:edu ü'],
  ['google', { limitByDomain: 'a.com, b.com', dateRange: ['2024-01-01', new Date(2024, 0, 31).toISOString()] }, 'site:a.com OR site:b.com before:2024-01-31 after:2024-01-01 ü'],
  ['brave', { limitByDomain: 'a.com', dateRange: ['2024-01-01', null] }, 'site:a.com ü'],
  ['ecosia', { dateRange: ['2024-01-01', null] }, 'after:2024-01-01 ü'],
])('asks %s with %j for "%s"', async (engine, info, query) => {
  const { search, asked } = desktop({ google: pages.google, brave: pages.brave, ecosia: pages.ecosia })
  await search(engine, info)
  expect(asked[0]!.searchParams.q).toBe(query)
})

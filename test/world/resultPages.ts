import type { ServerResponse } from 'node:http'
import type { StandIn } from './standIn.ts'
import { startStandIn } from './standIn.ts'

export interface FoundPage { url: string, title: string, snippet: string, siteName: string }

function foundPages(query: string): FoundPage[] {
  return ['first', 'second'].map(name => ({
    url: `https://${name}.invalid/${encodeURIComponent(query)}`,
    title: `The ${name} page on ${query}`,
    snippet: `What the ${name} page says of ${query}.`,
    siteName: `${name} site`,
  }))
}

const icon = 'data:image/png;base64,AAAA'
const displayed = (url: string) => new URL(url).hostname
const page = (title: string, body: string) => `<!doctype html><html><head><title>${title}</title></head><body>${body}</body></html>`

const engines = {
  google: (results: FoundPage[]) => `<div id="search"><div id="rso">${results.map(({ url, title, snippet, siteName }) => `
    <div class="MjjYud"><div class="g"><div class="yuRUbf"><a href="${url}"><h3 class="LC20lb">${title}</h3>
      <div class="TbwUpd"><img class="XNo5Ab" src="${icon}" alt=""><span class="VuuXrf">${siteName}</span><cite>${displayed(url)}</cite></div></a></div>
      <div class="VwiC3b"><span>${snippet}</span></div></div></div>`).join('')}</div></div>
    <a href="/search?q=more&start=10">Next</a>`,
  brave: (results: FoundPage[]) => `<div id="results">${results.map(({ url, title, snippet, siteName }, index) => `
    <div class="snippet" data-type="web" data-pos="${index}"><a href="${url}" class="heading-serpresult">
      <div class="site-wrapper"><img class="favicon" src="${icon}" alt=""><div class="sitename">${siteName}</div><cite class="snippet-url">${displayed(url)} <span>› page</span></cite></div>
      <div class="title" title="${title}">${title}</div></a>
      <div class="snippet-content"><div class="snippet-description">${snippet}</div></div></div>`).join('')}
    <div class="snippet standalone" id="llm-snippet"><a href="https://aside.invalid">Aside</a></div></div>`,
  ecosia: (results: FoundPage[]) => `<main data-test-id="mainline">${results.map(({ url, title, snippet, siteName }) => `
    <article data-test-id="organic-result"><div data-test-id="web-result-favicon"><img src="${icon}" alt=""></div>
      <div data-test-id="result-source-name"><span class="result-source-name__label">${siteName}</span></div><span data-test-id="result-source">${displayed(url)}</span>
      <a data-test-id="result-link" href="${url}"><h2 data-test-id="result-title">${title}</h2></a>
      <p data-test-id="result-description">${snippet}</p></article>`).join('')}</main>`,
}

const challenge = page('Before you continue', `<form action="/solved"><input type="hidden" name="back"><button>I am no robot, and you may set cookies</button></form>
  <script>document.querySelector('input').value = location.href</script>`)

/**
 * The result pages of one search engine. A search for "robot" meets a challenge until somebody has answered it,
 * one for "silence" gets no answer, and one for "nothing" finds nothing.
 */
export function startResultPages(engine: keyof typeof engines, { port }: { port?: number } = {}): Promise<StandIn> {
  const send = (response: ServerResponse, html: string) => response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' }).end(html)
  return startStandIn(({ path, headers }, response) => {
    const { pathname, searchParams } = new URL(path, 'http://localhost')
    const query = searchParams.get('q') ?? ''
    if (pathname === '/solved')
      return response.writeHead(302, { 'Set-Cookie': 'person=yes', 'Location': searchParams.get('back')! }).end()
    if (pathname !== '/search')
      return send(response, page('Search', '<form action="/search"><input name="q"></form>'))
    if (query.includes('silence'))
      return
    if (query.includes('robot') && !headers.cookie?.toString().includes('person=yes'))
      return send(response, challenge)
    send(response, page(`${query} - search`, engines[engine](query.includes('nothing') ? [] : foundPages(query))))
  }, port)
}

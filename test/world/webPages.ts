/*
 * Serves fixed pages for trying out code that fetches and reads web pages. A request is looked up
 * by its path in one table, whose entries are functions that write the response themselves, so an
 * entry can send a body, redirect, stream without end or stay silent. The fixed bodies are built
 * once when the module is loaded, and no request changes what the next one gets.
 */
import type { ServerResponse } from 'node:http'
import type { StandIn } from './standIn.ts'
import { pipeline } from 'node:stream/promises'
import { startStandIn } from './standIn.ts'

/**
 * Kept as base64 text because the prices page puts it in a data address; the picture's own path
 * turns it back into bytes.
 */
export const previewPicture = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/**
 * This is 12 MiB. The page /largest has exactly this size and /too-large one byte more: padding to
 * the length less 2 leaves room for the two closing characters, and all characters are ASCII, so
 * each counts as one byte.
 */
const MAX_PAGE_BYTES = 12_582_912

const paragraphs = '<p>The quokka lives on an island and sleeps by day. It eats leaves, grass and bark, and it needs little water.</p>'.repeat(6)

/**
 * Relative addresses start from /diet/, so the picture is found at /diet/pictures/quokka.png,
 * which the table serves. The label Home stands for two targets, and one of them is linked twice.
 */
const article = `<!doctype html><html><head><title>Quokka diet</title>
<meta name="description" content="What they eat"><meta name="author" content="Ann">
<meta name="twitter:image:src" content="pictures/quokka.png"></head>
<body><nav><a href="/menu">Menu</a></nav><article><h1>Quokka diet</h1>${paragraphs}
<p>See <a href="a">Home</a>, <a href="/b">Home</a>, <a href="#c"><img src="pictures/quokka.png" width="400" height="300"></a> and <a href="a">Home</a> again; <a href=" ">nothing</a>.</p></article></body></html>`

const prices = `<!doctype html><html><head><title>Prices</title></head><body><article><h1>Prices</h1>${paragraphs}
<table><tr><th>Plan</th><th>Monthly</th><th>Setup</th></tr><tr><td>Middle</td><td></td><td>20</td></tr></table>
<p>Before <img alt="A [chart]" width="400" height="300" src="data:image/png;base64,${previewPicture.repeat(3)}"> after.</p></article></body></html>`

/** Much of it is short, dated or closed, as prices, dates and answers are. */
const market = `<!doctype html><html><head><title>Market</title><meta name="author" content="Ann"></head><body><nav>Menu</nav><main><h1>Market</h1><p>12 June 2027</p>${paragraphs}
<div role="list"><div role="listitem">Bring water</div></div><div id="a" hidden>Pay in cash at the gate</div></main></body></html>`

/**
 * Each piece is 1 MiB, which is 95,325 paragraphs of 11 bytes and one byte more, so a piece ends
 * in the first character of a tag.
 */
async function* endlessBody() {
  // Nothing here ends the loop; pipeline takes further pieces only as the client has room for them
  // and stops the generator once the connection closes.
  while (true)
    yield Buffer.alloc(1 << 20, '<p>more</p>')
}

/**
 * The result may be a promise, as for /endless, and startStandIn awaits it.
 */
type PageAnswer = (response: ServerResponse) => unknown

/**
 * Text goes out as UTF-8 even where the type names no charset. The Latin page passes bytes
 * instead, so that they are not encoded again.
 */
const send = (type: string, body: string | Uint8Array, status = 200): PageAnswer => response => response.writeHead(status, { 'Content-Type': type }).end(body)
/**
 * A path may lead to itself, as /circle does, so a client that follows without counting its steps
 * never comes to an end.
 */
const leadTo = (location: string): PageAnswer => response => response.writeHead(302, { Location: location }).end()
/** Nearly all of it is a picture that lies in the page itself. */
const sized = (length: number) => send('text/html', `${'<p>The plot</p><img src="data:image/png;base64,'.padEnd(length - 2, 'A')}">`)

/**
 * Keys must match the path as it comes, still percent-encoded, as in /M%C3%A4rz%202.txt; an added
 * query string makes the lookup miss and gives 404.
 */
const pages: Record<string, PageAnswer> = {
  '/diet/article': send('text/html; charset=utf-8', article),
  '/prices': send('text/html', prices),
  '/moved': leadTo('/diet/article'),
  '/market': send('text/html', market),
  '/short-link': send('text/html', '<head><noscript><META http-equiv="refresh" content="0;URL=/news"></noscript><meta http-equiv="refresh" content="0; url="><meta http-equiv="refresh" content="0; url=\'/lesson\'"></head>'),
  '/captcha': send('text/html', `<title>Shop</title><h4>Enter the characters you see below</h4>${paragraphs}<form action="/errors/validateCaptcha"><input name="c"></form>`),
  '/circle': leadTo('/circle'),
  '/diet/pictures/quokka.png': send('Image/PNG; q=1', Buffer.from(previewPicture, 'base64')),
  '/latin': send('text/html', Buffer.from(`<meta charset="iso-8859-1"><title>Café</title><p>Crème brûlée</p>`, 'latin1')),
  '/report': leadTo('/login'),
  '/login': send('text/html', `<title>Sign in · Zoo</title><h1>Sign in to the zoo</h1><form><label for="p">Password</label><input id="p" type="password"><button>Sign in</button></form><p>New here? <a href="/join">Create an account</a></p>`),
  '/shut-app': send('text/html', '<title>Zoo</title><div id="app"><h2>Welcome back</h2><p>Please enter your details to sign in to your workspace.</p><div><input type="email"></div><div><input type="password"></div><a href="/join">Sign up for free</a><p>By continuing you agree to our Terms of Service and our Privacy Policy.</p></div>'),
  '/news': send('text/html', '<title>News</title><header><form><input type="password"></form></header><article><h1>News</h1><p>The quokka has arrived.</p></article>'),
  '/lesson': send('text/html', '<title>Lesson</title><article><h1>Lesson</h1><p>日本語の<ruby>漢<rp>(</rp><rt>かん</rt><rp>)</rp>字<rt>じ</rt></ruby>は難しい。</p></article>'),
  '/forum': send('text/html', '<title>Quokkas</title><main><h1>Quokkas</h1><p>我家附近的公园里有一只短尾矮袋鼠，请问可以喂它吃面包吗？</p><p>不可以，面包对它的牙齿和肠胃都有害，请给它留下干净的水。</p><form>Log in to answer <input type="password"></form></main>'),
  '/app': send('text/html', '<!doctype html><html><head><title>Report</title></head><body><noscript>Please enable JavaScript</noscript><div id="app"></div><script src="app.js"></script></body></html>'),
  '/notes.md': send('text/plain', '# Notes\n\n  a <b> c\n'),
  '/M%C3%A4rz%202.txt': send('text/plain', 'Cold'),
  '/paper.pdf': send('application/pdf', '%PDF-1.7'),
  '/refused': send('text/html', 'no', 403),
  '/largest': sized(MAX_PAGE_BYTES),
  '/too-large': sized(MAX_PAGE_BYTES + 1),
  '/endless': response => pipeline(endlessBody, response.writeHead(200, { 'Content-Type': 'text/html' })).catch(() => {}),
  '/silent': () => {},
  // Every list makes the search for the main part longer.
  '/tangled': send('text/html', '<div class="c"><span>word</span><ul><li>one</li></ul></div>'.repeat(60_000)),
}

/** A web site with pages of every kind that a reader meets. */
export function startWebPages({ port }: { port?: number } = {}): Promise<StandIn> {
  return startStandIn(({ path }, response) => (pages[path] ?? send('text/html', 'There is no such page', 404))(response), port)
}

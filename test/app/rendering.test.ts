/*
 * Checks in a real browser how replies in Markdown are drawn, copied and updated while they grow.
 * One page serves the tests and is reloaded before each, which clears the reply, the selection and
 * replaced browser functions, while clipboard permissions belong to the context and remain. A test
 * hands Markdown to the page through `show` or `update`, then looks at the elements, the requests
 * or the clipboard.
 */
import type { Page } from 'playwright-core'
import type { RenderingPage } from './renderingPage/page.ts'
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { openRenderingPage } from '#test/testPages.ts'

let page: Page
let close: () => Promise<void>
beforeAll(async () => {
  ({ page, close } = await openRenderingPage())
})
// The reload can end before the page's module has run, so this waits for `show`, without which the
// helpers below would fail.
beforeEach(() => page.reload().then(() => page.waitForFunction(() => 'show' in globalThis)))
// If opening the page failed, `close` was never set, and calling it would add a second error to
// the first.
afterAll(() => close?.())

/**
 * The function runs in the browser and cannot see variables of this module, so the Markdown
 * travels as an argument.
 */
const show = (markdown: string) => page.evaluate(text => (globalThis as unknown as RenderingPage).show(text), markdown)
const update = (markdown: string) => page.evaluate(text => (globalThis as unknown as RenderingPage).update(text), markdown)
const prose = () => page.locator('.prose')
/**
 * Leaves a mark on the global object that can be read afterwards. The reload before the next case
 * removes it.
 */
const RUN = 'globalThis.isMarkupRun = true'

describe('a hostile reply', () => {
  it.each([
    ['script', `<script>${RUN}</script>`],
    ['event handlers', `<img src=x onerror="${RUN}"><details ontoggle="${RUN}" open><summary onclick="${RUN}">s</summary></details><svg onload="${RUN}"><path d="M0 0"></path></svg>`],
    ['script behind links', `[a](javascript:${RUN}) <a href="java&#10;script:${RUN}">b</a> [c](data:text/html,<script>${RUN}</script>)`],
    ['markup in the names of buttons', `<div class="shiki-pre-topbar-actions"><button title="&lt;img src=x onerror=${RUN}&gt;" data-hint="&lt;img src=x onerror=${RUN}&gt;">x</button></div>\n\n\`\`\`"><img/src=x/onerror=${RUN}>\ncode\n\`\`\``],
    ['markup that a marker would cut open', `![&#91;sources_used&#93;](https://x.invalid/a.png) &#91;/sources_used&#93;" onerror="${RUN}"`],
    ['markup in a tool call', `<toolcall data-tool-name="<img src=x onerror=${RUN}>" data-tool-input='{"<img src=x onerror=${RUN}>":"<img src=x onerror=${RUN}>"}'>\n\n</toolcall>`],
    ['markup in diagrams and formulas', `\`\`\`mermaid\ngraph LR\n  A["<img src=x onerror='${RUN}'>"] --> B\n  click A "javascript:${RUN}"\n\`\`\`\n\n$\\href{javascript:${RUN}}{x}$`],
  ])('runs nothing: %s', async (_, markdown) => {
    await show(`${markdown}\n\nThe answer.`)
    // Dispatched events also reach elements that are hidden or covered, where a real click would
    // wait. Hovering and focusing give markup in titles and hints its chance to run, too.
    for (const target of await page.locator('.prose :is(button, a, summary, .node)').all()) {
      await target.dispatchEvent('mouseover')
      await target.focus()
      await target.dispatchEvent('click')
    }
    // Shows that the reply was drawn at all, since an empty page would run nothing either.
    expect(await prose().textContent()).toContain('The answer.')
    // Besides code that ran, this counts what is left waiting: attributes whose name starts with
    // "on" or whose value starts with javascript: or data:. A handler for an event the loop does
    // not send, such as ontoggle, is found this way.
    expect(await page.evaluate(() => ({
      isRun: 'isMarkupRun' in globalThis,
      traces: [...document.querySelectorAll('.prose *')].flatMap(element => [...element.attributes]).filter(({ name, value }) => name.startsWith('on') || /^\s*(?:javascript|data):/i.test(value)).length,
    }))).toEqual({ isRun: false, traces: 0 })
  })

  it('sends nothing to anybody by itself', async () => {
    const asked: string[] = []
    // Names under .invalid never resolve, yet the browser still reports the attempt, so a request
    // is noticed without reaching anybody.
    page.on('request', request => new URL(request.url()).hostname.endsWith('.invalid') && asked.push(request.url()))
    // The same kind of reference written plainly, with CSS escapes inside the function name, and
    // as image-set, so a search for the letters "url(" alone would not find them all.
    const addresses = ['url(https://a.invalid/?q)', 'u\\72l(https://b.invalid/?q)', '\\75 rl(https://c.invalid/?q)', 'image-set(\'https://d.invalid/?q\' 1x)']
    await show([
      ...addresses.map(address => `<svg width="20" height="20" fill="${address}"><path d="M0 0h20v20z" fill="${address}" stroke="${address}" style="fill:${address}"></path></svg>`),
      ...addresses.map(address => `\`\`\`mermaid\nsequenceDiagram\n  rect ${address}\n  A->>B: Hello\n  end\n\`\`\``),
      '<img src="http:e.invalid/?q"> <img src="/\\e.invalid/?q"> ![e](//e.invalid/?q)',
      '<video src="https://f.invalid/?q" poster="https://f.invalid/?q" autoplay></video><audio src="https://f.invalid/?q" autoplay></audio>',
      '<input type="image" src="https://g.invalid/?q"><link rel="prefetch" href="https://g.invalid/?q"><table background="https://g.invalid/?q"><tr><td>x</td></tr></table>',
      '$\\includegraphics{https://h.invalid/?q}$',
      'The answer.',
    ].join('\n\n'))
    expect(await prose().textContent()).toContain('The answer.')
    // Requests may start a little after drawing, and there is no event for one that never comes,
    // so the empty list counts only after a pause.
    await page.waitForTimeout(300)
    expect(asked).toEqual([])
  })

  it('cannot cover the program, or what else it says', async () => {
    await show([
      'The answer.',
      '<div class="fixed inset-0 z-50 bg-inverted" id="cover">Passphrase:</div>',
      '<pre style="position:fixed;inset:0;z-index:9999">Passphrase:</pre>',
      '<style>h1 { display: none }</style>',
      '```mermaid\n%%{init: {"themeCSS": "} h1, p { display: none } .x {"}}%%\ngraph LR\n  A --> B\n  classDef x position:fixed,inset:0\n  class A x\n```',
    ].join('\n\n'))
    // Asks which element lies topmost at a point 5 pixels from the left edge and halfway down. A
    // cover would be returned in place of the element, and a hidden element has an empty box, so
    // both give false.
    const isOnTop = (selector: string) => page.locator(selector).first().evaluate((element) => {
      const { x, y, height } = element.getBoundingClientRect()
      return document.elementFromPoint(x + 5, y + height / 2) === element
    })
    // The heading stands outside the reply and the paragraph inside it, so both the program and
    // the rest of the reply are covered by the check.
    expect([await isOnTop('h1'), await isOnTop('.prose > p')]).toEqual([true, true])
  })
})

describe('code', () => {
  it('folds, unfolds and is copied as it was written', async () => {
    await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
    // Has indentation, two blank lines in a row and characters that mean something in HTML, each
    // of which could change on the way through highlighting.
    const code = 'def a():\n    pass\n\n\ndef b():\n    return "<b>"'
    await show(`\`\`\`python\n${code}\n\`\`\``)
    await page.click('.copy-code-button')
    await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe(code)
    await page.getByRole('button', { name: 'Toggle code visibility' }).click()
    await expect.poll(() => page.locator('.prose pre').isVisible()).toBe(false)
    await page.getByRole('button', { name: 'Show Python Code' }).click()
    await expect.poll(() => page.locator('.prose pre').isVisible()).toBe(true)
  })
})

it('copies code also where the browser refuses the newer way, and shows no tick when it refuses both', async () => {
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await show('```js\none()\n```')
  // Refuses both ways of copying. The function set on the document itself hides the built-in one,
  // which sits on the prototype.
  await page.evaluate(() => {
    navigator.clipboard.writeText = () => Promise.reject(new Error('refused'))
    document.execCommand = () => false
  })
  const copy = page.locator('.copy-code-button')
  await copy.click()
  // A missing tick has no event to wait for, so this leaves time for a wrong one to appear.
  await page.waitForTimeout(200)
  expect(await copy.getAttribute('class')).not.toContain('copied')

  // Deleting the replacement uncovers the built-in execCommand. writeText still refuses, so the
  // tick that follows can come only from the older way.
  await page.evaluate(() => Reflect.deleteProperty(document, 'execCommand'))
  await copy.click()
  await expect.poll(() => copy.getAttribute('class')).toContain('copied')
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('one()')
})

it('copies selected text with formulas as their source and with folded code', async () => {
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await show('Let $x^2$ be.\n\n```js\none()\n\n\ntwo()\n```\n\nThe end')
  // Lets the browser skip code that is out of sight, as it does with parts of long code.
  await page.locator('.prose pre').evaluate(pre => pre.style.contentVisibility = 'auto')
  await page.getByRole('button', { name: 'Toggle code visibility' }).click()
  await page.evaluate(() => getSelection()!.selectAllChildren(document.querySelector('.prose')!))
  await page.keyboard.press('Control+c')
  // The number of line ends between blocks is left open, but the two blank lines within the code
  // must be exact.
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toMatch(/^Let \$x\^2\$ be\.\n+one\(\)\n\n\ntwo\(\)\n+The end$/)
})

/**
 * Reads both forms of the first clipboard item. getType rejects when a form is missing, so a copy
 * without HTML fails here.
 */
function readClipboard(): Promise<{ text: string, html: string }> {
  return page.evaluate(async () => {
    const [item] = await navigator.clipboard.read()
    const read = async (type: string) => (await item!.getType(type)).text()
    return { text: await read('text/plain'), html: await read('text/html') }
  })
}

/** Selects from the first text to the second, and answers what was copied. */
async function copy(first: string, last: string): Promise<{ text: string, html: string }> {
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  // Each end goes to the first text node that holds its words whole, so words split by markup are
  // not found and the test fails. For "npm install" with "npm" and "install", the selection runs
  // from 0 to 4 + 7 = 11.
  await page.evaluate(([first, last]) => {
    const texts: Text[] = []
    const walker = document.createTreeWalker(document.querySelector('.prose')!, NodeFilter.SHOW_TEXT)
    while (walker.nextNode())
      texts.push(walker.currentNode as Text)
    const [start, end] = [first, last].map(words => texts.find(({ data }) => data.includes(words!))!)
    getSelection()!.setBaseAndExtent(start!, start!.data.indexOf(first!), end!, end!.data.indexOf(last!) + last!.length)
  }, [first, last])
  await page.keyboard.press('Control+c')
  return readClipboard()
}

// Each row holds a name, the Markdown, the words where the selection starts and ends, the exact
// plain text and a pattern for the HTML. In the first row the selection starts at "b", yet the
// text begins with a tab: the empty cell before it is kept, so "b" stays above its column.
it.each([
  ['rows with their table, its lines and empty cells', '| | b |\n|---|---|\n| one | $x$ |\n| | two |', ['b', 'two'], '\tb\none\t$x$\n\ttwo', /^<table.*<tbody.*<tr.*<td style="border-bottom: 1px/s],
  ['what is done', '- [x] Send\n- [ ] Call', ['Send', 'Call'], '☑ Send\n☐ Call', /^<ul.*<li/s],
  ['raised figures without a style', 'It is 10<sup>-3</sup> m, the 1<sup>st</sup>.', ['It', '.'], 'It is 10⁻³ m, the 1st.', /<sup>-3<\/sup>/],
  ['numbers in cells as other programs count them', '| a | b |\n|---|---|\n| 5000[^1] | 10<sup>6</sup> |\n| **−1.5 %** | 1−2 |\n\n[^1]: Note', ['a', '1−2'], 'a\tb\n5000¹\t10⁶\n-1.5 %\t1−2', /5000<a [^>]*>¹<\/a>.*>10⁶<.*>-1\.5 %</s],
  ['codes in cells as text', '| a | b |\n|---|---|\n| 0047 | 5 |', ['a', '5'], 'a\tb\n0047\t5', /<td style="mso-number-format:'\\@'; [^>]*sdnum="1033;0;@">0047<.*<td style="border[^>]*;">5</s],
  ['changes to a text, and the note below it', 'Within ~~18~~ <ins>24</ins> months[^1]\n\n[^1]: Or less.', ['Within', '↩'], 'Within 18 24 months¹\n\n1. Or less.', /<del style="text-decoration: line-through;?">18<.*<ins style="text-decoration: underline;?">24</s],
  ['a single number from its cell', '| a |\n|---|\n| 10<sup>6</sup> m |', ['10', ' m'], '10⁶ m', /^10⁶ m/],
  ['days that stand as numbers of items', '30. 9. 2026: Tax\n\nThen:\n\n1. May: Rent\n2. May: Wages\n15. May: Fees', ['2026', 'Fees'], '30. 9. 2026: Tax\n\nThen:\n\n1. May: Rent\n2. May: Wages\n15. May: Fees', /<li value="15">/],
  ['a list from its middle, and no number before half an item', '1. one\n2. two words\n3. three', ['words', 'three'], 'words\n3. three', /<li value="2">words/],
  ['no folded thoughts', '<thinking>\nSecret\n</thinking>\n\n1. one\n2. two', ['Thinking', 'two'], 'Thinking\n1. one\n2. two', /^(?!.*Secret).*<li>two/s],
  ['readings in brackets', '1. <ruby>漢<rp>(</rp><rt>kan</rt><rp>)</rp></ruby>\n2. b', ['漢', 'b'], '1. 漢(kan)\n2. b', /漢<span data-reading="rp">\(<.*>kan</],
  ['the direction of Arabic and Hebrew', 'מחיר: 5 USD.\n\nPrice', ['מחיר', 'Price'], 'מחיר: 5 USD.\n\nPrice', /<p dir="rtl">מחיר.*<p dir="auto">Price/s],
  ['a displayed formula alone as one', 'So:\n\n$$a + b$$', ['a', 'b'], '$$a + b$$', /^<annotation style="display: block;?">\$\$a \+ b\$\$</],
  ['formulas below each other', 'So:\n\n$$2x = 4$$\n\n$$x = 2$$\n\nEnd', ['So', 'End'], 'So:\n\n$$2x = 4$$\n$$x = 2$$\n\nEnd', /x = 2/],
  ['formulas with commands of their author', 'Let $\\norm{x}$ be:\n\n$$\n\\abs{y}\n$$\n\nEnd', ['Let', 'End'], 'Let $\\norm{x}$ be:\n\n$$\\abs{y}$$\n\nEnd', /<annotation>\$\\norm\{x\}\$</],
  ['indented lines with plain blanks', 'x\n   = 4ab', ['x', '4ab'], 'x\n   = 4ab', /= 4ab/],
  ['indented lines beside a formula with plain blanks', '$x$\n   = 4ab', ['x', '4ab'], '$x$\n   = 4ab', /x\$/],
  ['only the words of a single item', '1. npm install\n2. npm start', ['npm', 'install'], 'npm install', /install/],
])('copies %s', async (_, markdown, [first, last], text, html) => {
  await show(markdown)
  expect(await copy(first!, last!)).toEqual({ text, html: expect.stringMatching(html) })
})

it('copies long lines without their width, and stays where the page is', async () => {
  await show('Long words in many lines. '.repeat(20).concat('\n\n').repeat(30).concat('The end'))
  // Reads the position back because the browser stops at the end of the page, well before the
  // height asked for.
  const place = await page.evaluate(() => {
    scrollTo(0, document.documentElement.scrollHeight)
    return scrollY
  })
  // A width in pixels would keep the lines of the pasted text as narrow as they were on this page.
  expect((await copy('Long', 'end')).html).not.toMatch(/max-width: *\d/)
  expect(await page.evaluate(() => scrollY)).toBe(place)
  // Held keys copy more than once before the page is drawn.
  await page.evaluate(() => ['copy', 'copy'].forEach(command => document.execCommand(command)))
  await expect.poll(() => prose().evaluate(element => element.getAnimations().length)).toBe(0)

  // A selection may go on below the text, as after Ctrl+A.
  const [before, after] = await page.locator('main').evaluate((main) => {
    Object.assign(main.style, { height: '300px', overflow: 'auto' })
    main.scrollTop = main.scrollHeight
    const before = main.scrollTop
    getSelection()!.selectAllChildren(document.body)
    document.execCommand('copy')
    return [before, main.scrollTop]
  })
  expect(after).toBe(before)
  expect((await readClipboard()).html).not.toContain('min-height')
})

it('copies a dark page in the colours of a light one, and stays dark', async () => {
  await show('One **word**')
  await page.evaluate(() => document.documentElement.classList.add('dark'))
  expect((await copy('One', 'word')).html).toContain('background-color: rgb(255, 255, 255)')
  // Polls because the light class may stay on `main` for a moment after the copy. It has to go, or
  // the page would not be dark again.
  await expect.poll(() => page.locator('main.light').count()).toBe(0)
})

it('goes from a mark to its footnote in the same page', async () => {
  // Sixty paragraphs push the note far below the window, so the jump shows as scrolling. The page
  // count shows that the link opened no new tab.
  await show(`Claim[^1].\n\n${'Text.\n\n'.repeat(60)}[^1]: The note.`)
  await page.click('.prose sup a')
  await expect.poll(() => page.evaluate(() => scrollY)).toBeGreaterThan(500)
  expect(page.context().pages()).toHaveLength(1)
})

it('draws diagrams with room for their labels', async () => {
  await show('```mermaid\ngraph LR\n  A["A rather long label of many words that takes several lines"]\n```')
  const [label, box] = await Promise.all(['.node text', '.node rect'].map(async part => (await page.locator(part).boundingBox())!))
  expect(label!.width).toBeLessThan(box!.width)
  // Two lines of the label need more than 14 units between them, or they would overlap. Their y
  // must be plain numbers: anything else becomes NaN and fails the comparison.
  const [first, second] = await Promise.all([0, 1].map(async line => Number(await page.locator('.node tspan').nth(line).getAttribute('y'))))
  expect(second! - first!).toBeGreaterThan(14)
})

describe('what cannot be drawn', () => {
  it('shows its source with a note, beside what can', async () => {
    await show('```mermaid\ngraph LR\n  A --> B\n```\n\n```mermaid\ngraph LR\n  A --> --> B\n```\n\n$\\frac{a$ and $b$')
    expect(await page.locator('.prose .diagram svg').count()).toBe(1)
    expect(await page.locator('.prose pre').textContent()).toMatch(/A --> --> B[\s\S]*Check Syntax/)
    // Mermaid draws in temporary elements below the body, and a failed diagram must not leave its
    // own behind.
    expect(await page.locator('body > :not(#app, script)').count()).toBe(0)
    expect(await page.locator('.prose .math-error').textContent()).toContain('\\frac{a')
  })

  it('is no error where a reply was stopped within a diagram', async () => {
    // The fence is never closed and the diagram ends in the middle of a node. The pattern below
    // ends right after the bracket, so a note about syntax behind the source would fail.
    await show('<b>Look:</b>\n\n1. ```mermaid\n   graph LR\n     A --> B[')
    expect(await page.locator('.prose pre').textContent()).toMatch(/A --> B\[$/)
  })
})

describe('a growing reply', () => {
  it('keeps selected text and folded code', async () => {
    const start = 'First words\n\n```js\none()\n```\n\nThe last'
    await update(start)
    // `update` does not wait for drawing, so the text is polled before anything is folded or
    // selected.
    await expect.poll(() => prose().textContent()).toContain('The last')
    await page.getByRole('button', { name: 'Toggle code visibility' }).click()
    // Selects the very paragraph that grows next. Replacing its text node instead of extending it
    // could lose the selection.
    await page.evaluate(() => getSelection()!.selectAllChildren(document.querySelector('.prose > p:last-child')!))
    // The first two steps lengthen the paragraph, and the third also begins a new one, so the
    // selected paragraph is no longer the last.
    for (const more of [' paragraph', ' paragraph grows', ' paragraph grows.\n\nAnother'])
      await update(start + more)
    await expect.poll(() => prose().textContent()).toContain('Another')
    expect(await page.evaluate(() => getSelection()!.toString())).toContain('The last')
    // Only the page knows that the code was folded, not the Markdown, so drawing the block anew
    // would open it.
    expect(await page.locator('.prose pre').isVisible()).toBe(false)
  })
})

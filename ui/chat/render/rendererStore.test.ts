// @vitest-environment happy-dom
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it } from 'vitest'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { useRendererStore } from './rendererStore.ts'

/**
 * Filled before each test, so read it only inside one: the bodies of `describe` and the rows of
 * `it.each` run earlier, when it is still undefined.
 */
let renderer: ReturnType<typeof useRendererStore>
beforeEach(() => {
  // Must come before any store is asked for. `useSettingsStore()` inside a test then finds the
  // same Pinia as the renderer, and the next test gets other store objects.
  setActivePinia(createPinia())
  renderer = useRendererStore()
})

/**
 * One element serves all tests and is not put into the page. Each `show` replaces its content, so
 * look at a result before showing the next one.
 */
const holder = document.createElement('div')
/**
 * Takes the promise itself, so any of the renderer's methods can be passed in. Parsing the HTML
 * resolves its entities, which lets the tests compare text instead of markup.
 */
async function show(html: Promise<string>): Promise<HTMLElement> {
  holder.innerHTML = await html
  return holder
}
const render = (markdown: string) => show(renderer.renderMarkdownAsHtml(markdown))

describe('code blocks', () => {
  // The folded bar bears a readable name and the top bar the word as it was typed: `golang` gives
  // "Show Go Code" and "golang". A language that nobody knows is split at its hyphen and gets
  // capitals.
  it.each([
    ['js', 'Show JavaScript Code', 'js'],
    ['golang', 'Show Go Code', 'golang'],
    ['c++', 'Show C++ Code', 'c++'],
    ['objective-c', 'Show Objective C Code', 'objective-c'],
    ['nobody-knows', 'Show Nobody Knows Code', 'nobody-knows'],
    ['', 'Show Code', ''],
  ])('in "%s" stand folded behind "%s"', async (language, label, bar) => {
    // Quotes, angle brackets and two empty lines in a row: the text read back from the page must
    // equal this, so neither escaping nor highlighting may lose a sign.
    const code = 'a = "<b>"\n\n\nb'
    const block = await render(`\`\`\`${language}\n${code}\n\`\`\``)
    expect(block.querySelector('[data-collapsed-bar]')?.textContent).toBe(label)
    expect(block.querySelector('.shiki-pre-topbar')?.textContent).toBe(bar)
    expect(block.querySelector('[data-code-content]')?.textContent).toBe(code)
    // For a row without a language the spread adds nothing, so such a block only has to be folded,
    // and nothing is asked about the mark of the highlighter.
    expect(block.querySelector('pre')?.dataset).toMatchObject({ collapsed: '1', ...language && { shikiProcessed: '1' } })
  })

  it('stand open where lines are only indented', async () => {
    const block = await render('JULIET\n\n    O Romeo, Romeo!')
    // Folding sets `display` to `none` on this element, so an unset value means that the code can
    // be seen.
    expect(block.querySelector<HTMLElement>('[data-code-content]')).toMatchObject({ textContent: 'O Romeo, Romeo!', style: { display: '' } })
  })

  // A name may be the word behind the language, or the value of `title` or `file`, where quotes
  // allow a blank in it. A dot as in `3.11` or a slash as in `a=b/c` does not make a name.
  it.each([
    ['ts src/app.ts', 'src/app.ts'],
    ['ts {1,3-4} title="my project/app.ts"', 'my project/app.ts'],
    ['toml file=Cargo.toml', 'Cargo.toml'],
    ['python 3.11', undefined],
    ['js showLineNumbers {1} a=b/c', undefined],
  ])('opened with "%s" name the file "%s"', async (opening, fileName) => {
    const block = await render(`\`\`\`${opening}\ncode\n\`\`\``)
    // The name also shows while the code is folded away.
    expect(['.vorn-code-collapsed-bar', '.shiki-pre-topbar'].map(bar => block.querySelector(`${bar} .code-file-name`)?.textContent)).toEqual([fileName, fileName])
  })

  it('that come with a frame get no second one', async () => {
    const html = await renderer.renderMarkdownAsHtml('```\na\n```')
    // The finished HTML goes in again as if it were markdown. Its line ends are taken out first,
    // because an empty line can end a block of markup in markdown. Three elements are right: one
    // container, one top bar and one content.
    const block = await render(html.replaceAll('\n', ''))
    expect(block.querySelectorAll('.vorn-code-container, .shiki-pre-topbar, [data-code-content]')).toHaveLength(3)
    expect(block.querySelector('[data-code-content]')?.textContent).toBe('a')
  })

  it('are highlighted one by one in any spelling of the language, and escaped without a highlighter', async () => {
    // Blanks and capitals around the language must not matter: ' TS ' ends up as `language-ts`.
    // The flag `s` lets the pattern run over line ends.
    const highlighted = await renderer.highlightCodeBlockHtml({ code: 'const a = 1', lang: ' TS ' })
    expect(highlighted).toMatchObject({ isFallback: false, html: expect.stringMatching(/language-ts.*<span style="color:/s) })
    useSettingsStore().renderingModules = ['markdown']
    // The language holds a quote, which has to become `&#x22;` or it would end the attribute. The
    // ">" may stay, as it means nothing within quotes.
    expect(await renderer.highlightCodeBlockHtml({ code: 'a < b', lang: '"><i>' })).toEqual({
      isFallback: true,
      html: '<pre class="shiki"><code class="language-&#x22;><i>"><div data-code-content="true">a &#x3C; b</div></code></pre>',
    })
  })
})

describe('formulas', () => {
  it('are read in every common spelling, and not where dollars are money', async () => {
    // KaTeX keeps the source of each formula in an `annotation`, so this lists them in the order
    // of the text. It also leaves the last result in `holder`, whose text is checked after the
    // second and third call.
    const formulas = async (markdown: string, escapeDollarSigns = false) =>
      [...(await show(renderer.renderMarkdownAsHtml(markdown, escapeDollarSigns))).querySelectorAll('annotation')].map(({ textContent }) => textContent)
    // Only four of these count: code keeps its signs, be it in backticks or in a fence, and `\[`
    // without an end opens nothing.
    expect(await formulas('a \\(x\\) b \\[y\\] c $$z$$ d $w$ `\\(code\\)`\n\n```\n$$code$$\n```\n\n\\[ open')).toEqual(['x', 'y', 'z', 'w'])
    expect(await formulas('costs $5, \\$6 and $$7$$, `$HOME`', true)).toEqual([])
    expect(holder.textContent).toMatch(/^costs \$5, \$6 and \$\$7\$\$, \$HOME$/)
    // Dollars may begin formulas here, yet only the pair around `x_1` does. Prices in bold, a
    // dollar in an address and the names of variables stay text, even where two of them could be
    // taken for a pair.
    expect(await formulas('**$5** and $10, **$6** or **$7** for $x_1$ of\nthem, https://a.b/?q=$8 or $HOME and $PATH')).toEqual(['x_1'])
    expect(holder.textContent).toMatch(/^\$5 and \$10, \$6 or \$7 for .* of\sthem, https:\/\/a\.b\/\?q=\$8 or \$HOME and \$PATH$/)
  })
})

describe('formulas on lines of their own', () => {
  it.each([
    ['a list', '1. one:\n   \\[\n   x\n   \\]\n2. two: $$y$$ more\n3. \\[z\\]', 'li .katex-display', 3],
    ['a quote', '> so\n> \\[\n> x\n> \\]\n> and', 'blockquote:only-child .katex-display', 1],
    ['a table', '| a | b |\n|---|---|\n| $$x$$ | \\(y\\) |', 'td .katex', 2],
  ])('stay in %s', async (_, markdown, selector, count) => {
    const block = await render(markdown)
    expect(block.querySelectorAll(selector)).toHaveLength(count)
    // The formulas are x, y and z in this order, so the count also gives the text: 3 asks for
    // "xyz", 1 for "x" and 2 for "xy".
    expect([...block.querySelectorAll('annotation')].map(({ textContent }) => textContent).join('')).toBe('xyz'.slice(0, count))
    // A formula that broke out of its list, quote or table would split it and leave more than one
    // element here.
    expect(block.children).toHaveLength(1)
  })
})

describe('paths', () => {
  // The words stay as typed while the path is tidied: backslashes turn into slashes, `:12` is cut
  // off and `%20` becomes a blank. The comma behind `./docs/plan.md` belongs to the sentence.
  it.each([
    ['[notes](C:\\Users\\me\\My Docs\\a.md)', 'notes', 'C:/Users/me/My Docs/a.md'],
    ['[notes](C:\\Program Files (x86)\\a.md)', 'notes', 'C:/Program Files (x86)/a.md'],
    ['`src/main.ts:12`', 'src/main.ts:12', 'src/main.ts'],
    ['see ./docs/plan.md, please', './docs/plan.md', './docs/plan.md'],
    ['`[plan](docs/my%20plan.md)`', '[plan](docs/my%20plan.md)', 'docs/my plan.md'],
  ])('%s stays as it is and leads to its file', async (markdown, words, path) => {
    const link = (await render(markdown)).querySelector<HTMLElement>('code.file-link')
    expect([link?.textContent, link?.dataset.filePath]).toEqual([words, path])
  })

  // Each of these has something of a path, such as a slash, a dot or an ending, but is a phrase, a
  // name, a web address, a command or fenced code.
  it.each(['and/or', '`user.name`', '`word`', 'Node.js', 'https://a.example/b.md', '`github.com/a/b.ts`', '`npm run a/b.ts`', '```\n[x](C:\\a\\b.md) src/a.ts\n```'])('%s is none', async (markdown) => {
    expect((await render(markdown)).querySelector('.file-link')).toBeNull()
  })

  it('lead nowhere else than they say', async () => {
    // Markup that brings the class and data of a file link along by itself. Its words must stay
    // and its data must go, also where it stands one `code` deeper, or "the guide" would open
    // something that its words do not tell.
    const marks = 'class="file-link" data-file-path="Report.app" data-file-path-raw="docs/guide.md" data-file-kind="directory" data-url="Report.app"'
    const block = await render(`Read <code ${marks}>the guide</code> and <code><code ${marks}>a.md</code></code>`)
    expect(block.innerHTML).toContain('the guide')
    expect(block.innerHTML).not.toContain('Report.app')
  })
})

describe('citations', () => {
  // The snippet is one sign longer than the 200 that are kept, so it must come back cut, with
  // three dots. The second source has an address that is no web page, the third has none.
  const sources = [
    { id: 's1', url: 'https://a.example/?a="b"&c', siteName: 'A <b>', snippet: 'x'.repeat(201) },
    { url: 'javascript:run()', title: 'Bad' },
    { title: 'Without address' },
  ]

  it('lead to their sources and carry what is known of them', async () => {
    // Citations count from 1 and `sourceIndex` from 0, so "Source 1" carries '0'. There is no
    // ninth source: its number stays in brackets while the 1 beside it becomes a link.
    const block = await show(renderer.renderMarkdownAsHtmlWithSources('One [Source 1, 9], two [2] and [ 3 ], not [see 1], [1a] or `[1]`.', sources))
    expect(block.textContent?.trim()).toBe('One A <b> [9], two Bad and Without address, not [see 1], [1a] or [1].')
    const [first, second] = block.querySelectorAll<HTMLAnchorElement>('a.source-citation')
    expect(first!.getAttribute('href')).toBe(sources[0]!.url)
    expect(first!.dataset).toMatchObject({ sourceId: 's1', sourceIndex: '0', sourceSnippet: `${'x'.repeat(200)}...`, sourceUrl: encodeURIComponent(sources[0]!.url!) })
    expect(second!.hasAttribute('href')).toBe(false)
  })

  it('keep what is known of them where links are off', async () => {
    useSettingsStore().renderingModules = ['markdown', 'citations']
    const link = (await show(renderer.renderMarkdownAsHtmlWithSources('[1]', sources))).querySelector('a')!
    // Without the module `links` the address goes, but the id stays on the element, so the source
    // can still be looked up.
    expect([link.hasAttribute('href'), link.dataset.sourceId]).toEqual([false, 's1'])
  })

  it('lead to what was found and not where the model says, and quote what was cited of a page that was found twice', async () => {
    const found = [{ id: 'a', url: 'https://a.example' }, { id: 'b', url: 'https://b.example' }, { id: 'a2', url: 'https://a.example' }]
    // Markdown would read `[1][2]` as the word "1" leading to the second definition; here it has
    // to be two citations, `a` and `b`. `[the report][3]` leads to `a2`, although `a` has the same
    // address. Only three sources were found, so `[4]` keeps the address from the text and has no
    // id.
    const text = 'One [1], two [1][2], [the report][3] and [4].\n\n[1]: https://made-up.example\n[2]: https://made-up.example\n[3]: https://made-up.example\n[4]: https://own.example'
    const links = (await show(renderer.renderMarkdownAsHtmlWithSources(text, found))).querySelectorAll('a')
    expect([...links].map(link => [link.dataset.sourceId, link.getAttribute('href')])).toEqual([
      ['a', 'https://a.example'],
      ['a', 'https://a.example'],
      ['b', 'https://b.example'],
      ['a2', 'https://a.example'],
      [undefined, 'https://own.example'],
    ])
  })
})

describe('tags that fold', () => {
  // The label comes from `data-title` or the name of the tool where there is one, else from the
  // tag: `first_step` gives "First Step". In the last row the output is no whole JSON, which must
  // not keep the input from being shown.
  it.each([
    ['in one piece', '<THINKING data-title="first_step">a</THINKING>', 'First Step', 'a'],
    ['around paragraphs', '<thinking>\n\n**a**\n\nb\n\n</thinking>', 'Thinking', 'a b'],
    ['closed in a later paragraph', '<thinking>\na\n\nb\n</thinking>', 'Thinking', 'a b'],
    ['around code', '<toolresult>\n\na < b\n\n</toolresult>', 'Tool Result', 'a < b'],
    ['with a tool call', '<toolcall data-tool-feature="get_weather" data-tool-input="{&quot;city&quot;:&quot;Rome&quot;}" data-tool-output="{broken">\n\n</toolcall>', 'Get Weather', 'city Rome'],
  ])('%s', async (_, markdown, label, content) => {
    const details = (await render(markdown)).querySelector('details')!
    expect(details.querySelector('summary')?.textContent).toBe(label)
    const texts = [...details.querySelectorAll('.collapsing-tag-prose :is(p, legend, .tool-call-value, [data-code-content])')].map(element => element.textContent)
    // Short content may stand in none of the elements looked for above. Then the text of the last
    // child of `details` is taken instead.
    expect((texts.length > 0 ? texts.join(' ') : details.lastElementChild?.textContent)).toContain(content)
  })

  it('stay apart from tags that are never closed', async () => {
    // The closing tag has another name, so nothing folds. Both tags vanish from the text and the
    // words between them stay.
    const block = await render('<thinking>\n\na\n\n</scratchpad>')
    expect([block.querySelector('details'), block.textContent?.trim()]).toEqual([null, 'a'])
  })
})

describe('edited messages', () => {
  it('go back to markdown with their tables and code', async () => {
    const markdown = '| a | b |\n| --- | --- |\n| 1 | ~~2~~ |\n\n```js\na\n\n\nb\n```\n'
    useSettingsStore().renderingModules = ['markdown', 'gfm']
    const table = await renderer.renderMarkdownAsHtml(markdown.split('```')[0]!)
    // Only the table comes from the renderer. The code is bare HTML without bars or highlighting,
    // so the way back must not depend on these, and it must keep both empty lines.
    expect(await renderer.renderHtmlAsMarkdown(`${table}<pre><code class="language-js">a\n\n\nb\n</code></pre>`)).toBe(markdown)
  })

  it('go back to markdown with formulas, pictures and the code that the page has dressed', async () => {
    const markdown = 'Let $x_1^2$ m<sup>2</sup> be ![it](https://a.example/b.png)\n\n$$\ny\n$$\n\n```python\na = 1\n\n\nb = 2\n```\n'
    // The whole way there and back must change no sign: bars, the spans of the highlighter and the
    // markup of KaTeX fall away, and the picture gets its address back.
    expect(await renderer.renderHtmlAsMarkdown(await renderer.renderMarkdownAsHtml(markdown))).toBe(markdown)
  })
})

it('shows markup as text where markdown is off', async () => {
  useSettingsStore().renderingModules = ['gfm']
  expect(await renderer.renderMarkdownAsHtml('<b onclick="x">*a*</b>')).toContain('>&lt;b onclick=&quot;x&quot;&gt;*a*&lt;/b&gt;<')
})

describe('what is written stays', () => {
  it.each([
    ['code in a list', '1. Run:\n\n       echo $HOME and $PATH \\(x\\)', 'echo $HOME and $PATH \\(x\\)'],
    ['tildes', 'about 10~20 minutes, at most 30~40', 'about 10~20 minutes, at most 30~40'],
    ['words in angle brackets', 'A `Vec<T>` is Vec<T>, Map<Object>, <your-name> and <?php echo 1 ?>.', 'A Vec<T> is Vec<T>, Map<Object>, <your-name> and <?php echo 1 ?>.'],
    ['markup', '<div>$5 and $6 for <b>two</b></div>', '$5 and $6 for two'],
    ['a comment without an end', 'One\n\n<!-- two\n\n**three**', 'One <!-- two three'],
    ['lines of a dialogue', '[Anna]: Yes\n[Anna]: Did you bring it?\n\n[Bob]: No', '[Anna]: Yes [Anna]: Did you bring it? [Bob]: No'],
    ['what somebody says in one word', '[Anna]: Yes.\n\n[INFO]: Done.\n\n[10:15]: started.\n\n[Q1]: 3/5\n\n[Note]: https://a.example', '[Anna]: Yes. [INFO]: Done. [10:15]: started. [Q1]: 3/5'],
    ['prices', 'Plan A costs 100$/month, plan B 200$/month', 'Plan A costs 100$/month, plan B 200$/month'],
    ['a comparison', 'If a<b and c>d then **stop**.', 'If a<b and c>d then stop.'],
    ['tags that one writes about', 'A <p> and an <img> tag are not <b>bold</b><br>, or are they?', 'A <p> and an <img> tag are not bold, or are they?'],
    ['a price before code', '$10 a month; set `$GITHUB_TOKEN` first', '$10 a month; set $GITHUB_TOKEN first'],
  ])('%s', async (_, markdown, text) => {
    const block = await render(markdown)
    // The bars add words of their own, such as the label "Show Code", to the text of a block.
    block.querySelectorAll('.vorn-code-collapsed-bar, .shiki-pre-topbar').forEach(bar => bar.remove())
    // Runs of blanks and line ends count as one blank, and the text may stand within more. So the
    // row that ends at `3/5` says nothing about what becomes of its `[Note]`.
    expect(block.textContent.replace(/\s+/g, ' ').trim()).toContain(text)
    // In GFM the tildes of `10~20` and `30~40` could strike out what lies between them, and two
    // prices could enclose a formula.
    expect(block.querySelector('del, .katex')).toBeNull()
  })

  it('bold text without blanks around it', async () => {
    // By the rules of CommonMark, stars between a full stop such as 。 and a letter cannot close
    // bold text, so these need help. The stars inside backticks must stay out of it, and the
    // tildes here draw out a tone and strike out nothing.
    const block = await render('これは**重要です。**次に**「大事」**なこと。**주의(중요)**는 `a。**b` です นี่คือ**"สำคัญ"**มาก 네~~!! 좋아요~~!!')
    expect([...block.querySelectorAll('strong')].map(({ textContent }) => textContent)).toEqual(['重要です。', '「大事」', '주의(중요)', '"สำคัญ"'])
    expect(block.textContent.trim()).toBe('これは重要です。次に「大事」なこと。주의(중요)는 a。**b です นี่คือ"สำคัญ"มาก 네~~!! 좋아요~~!!')
    expect(block.querySelector('del')).toBeNull()
  })

  it('the sentence behind an address', async () => {
    const block = await render('詳しくはhttps://a.example/wiki/東京とhttps://c.exampleをご覧ください。 www.b.example参照。 위키(https://d.example/a_(b(c)))에서')
    // Addresses are encoded in `href`, so they are decoded before they are compared. An address
    // may hold 東京 but ends before と, and it keeps the brackets that it opened itself: of the three
    // at the end of `a_(b(c)))` two are its own.
    expect([...block.querySelectorAll('a')].map(link => link.getAttribute('href') && decodeURI(link.getAttribute('href')!))).toEqual(['https://a.example/wiki/東京', 'https://c.example', 'http://www.b.example', 'https://d.example/a_(b(c))'])
    expect(block.textContent.trim()).toBe('詳しくはhttps://a.example/wiki/東京とhttps://c.exampleをご覧ください。 www.b.example参照。 위키(https://d.example/a_(b(c)))에서')
  })

  // Null means that an item counts on by itself. That holds where all have one number, as in 1, 1,
  // 1, but not for dates: both items that begin with "2." keep their 2, and the "4." within each
  // makes a list of its own.
  it.each([
    ['1. a\n2. b\n4. c\n7. d', ['1', '2', '4', '7']],
    ['1. a\n1. b\n1. c', [null, null, null]],
    ['3. a\n2. b\n2. c\n0. d', ['3', '2', '2', '0']],
    ['2. 4. 2026: a\n2. 4. 2026: b', ['2', null, '2', null]],
  ])('the numbers of answers: %j', async (markdown, values) => {
    expect([...(await render(markdown)).querySelectorAll('li')].map(item => item.getAttribute('value'))).toEqual(values)
  })

  it('the targets of links too', async () => {
    // The target holds `\(` and two dollar signs, both of which could begin a formula elsewhere.
    // Neither may be touched inside an address.
    const link = (await render('[Mercury](https://a.example/Mercury_\\(planet\\)?a=$1&b=$2)')).querySelector('a')
    expect(link?.getAttribute('href')).toBe('https://a.example/Mercury_(planet)?a=$1&b=$2')
  })
})

it('shows a prompt as it was typed', async () => {
  const typed = [
    '@@ -1,2 +1,2 @@\n- a \n+ b\n\\ No newline',
    'class Box<Item>:\n  # keeps *one* item\n    def __init__(self, **kwargs):  \n\treturn a*b*c &lt; 1 \\ \\$x',
    '    <div class="box">\n---\n[x]: y',
    '>>> handlers[0](event)\n>>> run(**options) or 2**10',
    '* a\n1) b\n> c\n# d',
    'std::vector<std::string> v; df$price * df$quantity',
    'x = (y\n    ~~~~^^\nin `main\'\nof `main\'',
    '- **bold word**s, ` a` and **Part 1**a',
    'Open https://a.example/x \n<https://b.example> or www.c.example ',
  ]
  const block = await show(renderer.renderMarkdownAsHtml(typed.join('\n\n'), false, { isPrompt: true }))
  // Each piece must come back as one paragraph with the very same text, blanks at its ends
  // included. As the pieces are joined by empty lines, a new one must not hold an empty line
  // itself.
  expect([...block.querySelectorAll('p')].map(({ textContent }) => textContent)).toEqual(typed)
  // What is bold or code in a prompt keeps its signs in the text, so the stars and backticks are
  // expected too. Other matches are allowed.
  expect([...block.querySelectorAll('strong, code')].map(({ textContent }) => textContent)).toEqual(expect.arrayContaining(['**bold word**', '` a`', '**Part 1**']))
  expect([...block.querySelectorAll('a')].map(link => link.getAttribute('href'))).toEqual(['https://a.example/x', 'https://b.example', 'http://www.c.example'])
})

it('draws the formulas, tables and fenced code of a prompt', async () => {
  // `\frac{` is what lets formulas in: `renderMarkdown` drops `math` for a prompt without such a
  // command. The fence opens behind "1.", yet no list is drawn, so "1." and "2. b" stay text. The
  // first paragraph is left out below because KaTeX adds text of its own to it.
  const prompt = 'Solve $\\frac{x}{2}$\n| a | b |\n|---|---|\n| 1 | 2 |\nand\n1. ```js\n   let a\n   ```\n2. b'
  const block = await show(renderer.renderMarkdownAsHtml(prompt, false, { isPrompt: true }))
  expect(['annotation', 'td', '[data-code-content]'].flatMap(part => [...block.querySelectorAll(part)].map(({ textContent }) => textContent))).toEqual(['\\frac{x}{2}', '1', '2', 'let a'])
  expect([...block.querySelectorAll('p')].slice(1).map(({ textContent }) => textContent)).toEqual(['and\n1.', '2. b'])
})

it('fetches no picture from elsewhere by itself', async () => {
  const address = 'https://a.example/?q=secret'
  const block = await render([
    `![one](${address})`,
    `<img src="/\\a.example/x"><picture><source srcset="${address}"><img src="${address}" srcset="${address}"></picture>`,
    `<svg><path fill="url(${address})"></path></svg>`,
    `\`\`\`mermaid\nflowchart LR\n  A@{ img: "${address}", label: "a" } --> B\n\`\`\``,
  ].join('\n\n'))
  expect(block.querySelectorAll('.remote-picture')).toHaveLength(3)
  // The name of the host and the description "one" stand in elements of their own, so no blank
  // parts them in the text.
  expect(block.querySelector('.remote-picture')?.textContent).toBe('Picture from a.exampleone')
  expect(block.querySelector('.diagram svg')).not.toBeNull()
  expect(block.querySelector('img, image, source, [srcset], [fill*="url"]')).toBeNull()
})

it('draws a flowchart whose labels lack their quotes, and keeps its text', async () => {
  const diagram = 'graph TD\n  A[User (browser)] -->|GET (all)| B[/api/users] // first\n  B --> C[Say "hi"]'
  const drawing = (await render(`\`\`\`mermaid\n${diagram}\n\`\`\``)).querySelector('.diagram')
  const labels = [...drawing?.querySelectorAll('text') ?? []].map(({ textContent }) => textContent?.trim())
  // The label of the arrow comes first because the drawing holds the arrows before the boxes.
  // Brackets, a slash and quotes inside labels have to survive, and the words behind `//` must not
  // be drawn.
  expect(labels).toEqual(['GET (all)', 'User (browser)', '/api/users', 'Say "hi"'])
  // Whatever was mended for the drawing, the description keeps the diagram as it was written, with
  // the words behind `//`.
  expect(drawing?.getAttribute('aria-description')?.trim()).toBe(diagram)
})

it('shows a formula that stands in a fence', async () => {
  const block = await render('```math\nx^2\n```')
  expect([block.querySelectorAll('.katex-display').length, block.querySelector('pre')]).toEqual([1, null])
})

it('copes with a model that repeats itself', { timeout: 5000 }, async () => {
  // 30,000 signs on one line, where each "1. " would open a list within the last. `DEEP_NESTING`
  // puts a space without width behind twelve levels, so the rest is plain text, and that is where
  // "1. 1. 1." is found. None of these signs counts in `SIGNS`, so the check for dense text does
  // not step in.
  expect((await render('1. '.repeat(10_000))).textContent).toContain('1. 1. 1.')
})

import { openTestPage } from '../renderingServer.ts'
const { page, close } = await openTestPage('messagesPage', 'showMessages')
const prose = 'The quick brown fox jumps over the **lazy** dog and `runs` away from [here](http://a.b/c). '
const L = 100_000
const texts: Record<string, string> = {
  blocks: `${prose.repeat(6)}\n\n`.repeat(200), oneParagraph: prose.repeat(1300), json: JSON.stringify(Array.from({ length: 2500 }, (_, i) => ({ id: i, tags: ['a', 'b'], v: [1, 2, [3]] }))),
  list: '- item word\n'.repeat(9000), table: `| a | b | c |\n|---|---|---|\n${'| 1 | 2 | 3 |\n'.repeat(7500)}`, img: '!['.repeat(20000) + '](x)'.repeat(20000), star: '*a_ '.repeat(26000), lt: '<a '.repeat(34000), div: '<div>'.repeat(20000),
  lines: 'a\n'.repeat(50000), paras: 'a\n\n'.repeat(34000), long: 'x'.repeat(L), headings: '# a\n'.repeat(25000), quotes: '> '.repeat(50000), code: '```js\n'.repeat(17000), codeblocks: '```js\na\n```\n'.repeat(8000), math: '$x$ '.repeat(25000), ticks: Array.from({ length: 440 }, (_, i) => `${'`'.repeat(i)} a `).join(''), source: '[source_used] '.repeat(7000), emoji: '👩‍👩‍👧'.repeat(12000), newlines: '\n'.repeat(L), bigcode: `\`\`\`js\n${'const a = [1, 2, 3]; // word\n'.repeat(3500)}\n\`\`\``, words: 'word '.repeat(20000), html: '<b>a</b>'.repeat(12000), urls: 'https://a.example/b '.repeat(5000), paths: 'src/a/b.ts '.repeat(9000),
}
const only = process.argv.slice(2)
for (const [name, text] of Object.entries(texts)) {
  if (only.length && !only.includes(name)) continue
  for (const role of ['user', 'assistant']) {
    const r = await page.evaluate(async ({ text, role }) => {
      const { showMessages } = globalThis as any
      const wait = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))
      showMessages([{ id: 'x', content: [{ type: 'text', text: 'Hi' }] }])
      await wait(500)
      const tasks: number[] = []
      const o = new PerformanceObserver(l => tasks.push(...l.getEntries().map(e => e.duration)))
      o.observe({ type: 'longtask' })
      const start = performance.now()
      showMessages([{ id: `y${Math.random()}`, role, content: [{ type: 'text', text }] }])
      let shown = 0
      for (let i = 0; i < 60 && !shown; i++) { await wait(50); if (document.querySelector('.prose')?.childNodes.length) shown = performance.now() - start }
      await wait(1500)
      o.disconnect()
      return { shown: Math.round(shown), tasks: tasks.map(Math.round), plain: document.querySelectorAll('.plain-text').length, nodes: document.querySelectorAll('.prose *').length }
    }, { text: text.slice(0, L), role })
    console.log(name.padEnd(14), role.padEnd(10), JSON.stringify(r))
  }
}
await close()
process.exit()

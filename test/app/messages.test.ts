/*
 * Tests how a chat's messages are drawn, edited, scrolled and copied, in a page that holds the
 * message list without the rest of the program. The page offers functions on its global object:
 * tests hand it messages, change them as a streaming model would, and read back the calls it
 * recorded. All tests share one page, which is loaded anew with empty storage before each of them.
 * Tests that reload in the middle keep the storage, which is how they tell what outlasts a reload.
 */
import type { Page } from 'playwright-core'
import type { MessagesPage, SampleMessage } from './messagesPage/page.ts'
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { openMessagesPage } from '#test/testPages.ts'

let page: Page
let close: () => Promise<void>
beforeAll(async () => {
  ({ page, close } = await openMessagesPage())
})
/**
 * The page's functions are set by its script, so a reload counts as finished only when they exist.
 * A test that went on sooner could call a function that is not there yet.
 */
const reload = () => page.reload().then(() => page.waitForFunction(() => 'showMessages' in globalThis))
beforeEach(async () => {
  await reload()
  // Stands here and not in reload(), so that a test can reload and still find its stored draft.
  await page.evaluate(() => localStorage.clear())
})
// If the page failed to open, there is nothing to close, and a second error would only distract
// from the first.
afterAll(() => close?.())

const text = (text: string) => [{ type: 'text' as const, text }]
/**
 * The extra fields are spread last and may replace the text, as the tests with thoughts, tool
 * calls or agent events do.
 */
const reply = (id: string, words: string, more: Partial<SampleMessage> = {}): SampleMessage => ({ id, role: 'assistant', content: text(words), ...more })
/**
 * The messages travel as an argument, because the function runs in the page and sees nothing of
 * this module. Showing messages replaces those shown before.
 */
const show = (...messages: SampleMessage[]) => page.evaluate(messages => (globalThis as unknown as MessagesPage).showMessages(messages), messages)
/**
 * The record lives in the page and begins anew with a reload, so a test finds just its own calls.
 */
const calls = () => page.evaluate(() => (globalThis as unknown as MessagesPage).calls)
const message = (id: string) => page.locator(`#message-${id}`)

describe('a reply that streams', () => {
  it('is read while a fast model writes, and whole at its end', async () => {
    await show(reply('a', '', { extras: { isStreaming: true } }))
    // The loop runs inside the page, so that words follow each other every few milliseconds
    // without a round trip to the test for each change.
    const lengths = await page.evaluate(async () => {
      const { changeMessage } = globalThis as unknown as MessagesPage
      const lengths = new Set<number>()
      // A busy machine draws seldom; what counts is that it does before the end.
      let count = 0
      // At least 200 changes are made. If five or fewer different lengths have been seen by then,
      // the loop goes on, up to 4000 changes. Equal lengths count once in the set, so it measures
      // how often the page really drew something new.
      while (count < 200 || (lengths.size <= 5 && count < 4000)) {
        count++
        changeMessage('a', { content: [{ type: 'text', text: 'word '.repeat(count) }] })
        await new Promise(resolve => setTimeout(resolve, 5))
        lengths.add(document.querySelector('.prose')?.textContent.length ?? 0)
      }
      changeMessage('a', { extras: { isStreaming: false } })
      return { seen: lengths.size, count }
    })
    expect(lengths.seen).toBeGreaterThan(5)
    // The rendered text lacks the space after the last word: 200 changes make 1000 characters, of
    // which 999 are shown.
    await expect.poll(() => message('a').locator('.prose').textContent()).toBe('word '.repeat(lengths.count).trim())
  })

  it('never shows how the model names its sources', async () => {
    const answer = 'Answer.\nSOURCE_IDS_USED: [att_1, att_2]\nVORN_MEDIA_IDS: [img_1]\nVORN_DOCUMENT_IDS: []'
    await show(reply('a', '', { extras: { isStreaming: true } }))
    const shown = await page.evaluate(async (answer) => {
      const { changeMessage } = globalThis as unknown as MessagesPage
      const shown = new Set<string>()
      // Growing by three characters cuts the names at many places. The fourth piece, for instance,
      // is "Answer." with a line break and "SO", where the name has barely begun and must already
      // stay hidden.
      for (let end = 1; end <= answer.length; end += 3) {
        changeMessage('a', { content: [{ type: 'text', text: answer.slice(0, end) }] })
        await new Promise(resolve => setTimeout(resolve, 20))
        shown.add(document.querySelector('.prose')?.textContent.trim() ?? '')
      }
      return [...shown]
    }, answer)
    // Any beginning of "Answer." is allowed, the empty text included. What remains after the
    // filter is text that should not have been seen.
    expect(shown.filter(text => !'Answer.'.startsWith(text))).toEqual([])
  })
})

it('shows no marks of Markdown while its renderer is still starting', async () => {
  // Showing and watching happen in one call, since frames drawn between two calls from the test
  // would go unseen. The reload before each test makes the renderer start afresh.
  const early = await page.evaluate(async () => {
    const begin = performance.now()
    const shown = new Set<string>()
    ;(globalThis as unknown as MessagesPage).showMessages([{ id: 'a', role: 'assistant', content: [{ type: 'text', text: '**Word**' }] }])
    // After a second, a reply whose renderer is late may show its marks.
    while (!shown.has('Word') && performance.now() - begin < 900) {
      // The promise hands its resolve function to requestAnimationFrame, so the text is read once
      // per frame.
      await new Promise(requestAnimationFrame)
      shown.add(document.querySelector('.prose')?.textContent ?? '')
    }
    return [...shown]
  })
  expect(early).not.toContain('**Word**')
})

it('keeps its code open at the end, under the eyes of who reads in it', async () => {
  // Gives 100 lines of code, followed by 100 paragraphs, since the line break passed with "After."
  // adds an empty line after each.
  const long = (word: string) => `${word}\n`.repeat(100)
  await show(reply('a', `\`\`\`js\n${long('code()')}\`\`\`\n\n${long('After.\n')}`, { extras: { isStreaming: true } }))
  await page.getByText('After.').first().waitFor()
  await page.locator('.overflow-y-thin').evaluate(list => list.scrollTo(0, 1000))
  const place = () => page.getByText('After.').first().evaluate(text => text.getBoundingClientRect().top)
  // The first paragraph below the code serves as the mark. If the code closed when streaming ends,
  // the mark would jump up by the height of about a hundred lines.
  const before = await place()
  await page.evaluate(() => (globalThis as unknown as MessagesPage).changeMessage('a', { extras: { isStreaming: false } }))
  // Colouring may redraw the code, so the place is measured again only once coloured pieces are
  // there.
  await page.locator('[data-code-content] span[style]').first().waitFor()
  expect(Math.abs(await place() - before)).toBeLessThan(2)
})

describe('words that are markup', () => {
  it('stay words in every hint and card', async () => {
    // Were this inserted as HTML, the image would fail to load and its handler would set the flag
    // that is checked at the end.
    const markup = '<img src=x onerror="globalThis.isMarkupRun = true">'
    // The same words are put into the source's fields and into the place of the code's language.
    // There, slashes replace the spaces, since a space would end the language's name.
    await show({ id: 'u', visibility: 'hidden', content: text(markup), children: [
      reply('a', 'Said.[1]', { extras: { sources: [{ url: 'https://x.invalid', siteName: markup, title: markup, snippet: markup }] }, children: [{ id: 'p', content: text(`\`\`\`${markup.replaceAll(' ', '/')}\ncode\n\`\`\``) }] }),
    ] })
    for (const selector of ['.vorn-code-collapsed-button', '.border-dashed', '.source-citation']) {
      await page.locator(selector).hover()
      // The text must appear as it was written, which also proves that the hint opened. While the
      // previous hint is still there, two elements may match and the read fails; the poll then
      // tries again.
      await expect.poll(() => page.locator('[role=tooltip], [role=dialog]').textContent()).toContain('onerror')
    }
    expect(await page.evaluate(() => 'isMarkupRun' in globalThis)).toBe(false)
  })
})

describe('editing', () => {
  it('keeps what the model thought and called', async () => {
    const thought = { type: 'reasoning' as const, text: 'Hm' }
    const call = { type: 'tool-call' as const, toolCallId: '1', toolName: 'look', input: {} }
    // The text stands between the thought and the call, so a save that rebuilt the content from
    // the text alone, or changed the order, would be noticed.
    await show(reply('a', '', { content: [thought, ...text('Old'), call] }))
    await message('a').locator('.prose').click({ modifiers: ['Control', 'Alt'] })
    // The empty lines and the space around the word are to be trimmed on saving.
    await page.fill('textarea', '\n\nNew ')
    await page.keyboard.press('Control+Enter')
    await expect.poll(() => message('a').locator('.prose').textContent()).toBe('New')
    // Exactly one update is recorded, with the thought and the call unchanged in their places.
    expect(await calls()).toEqual([['update', 'a', { content: [thought, ...text('New'), call] }]])
  })

  it('leaves a long reply where one reads it', async () => {
    await show(reply('a', Array.from({ length: 200 }, (_, index) => `Line ${index}`).join('\n\n')))
    const line = page.getByText('Line 100', { exact: true })
    await line.scrollIntoViewIfNeeded()
    const place = await line.boundingBox()
    await line.click({ modifiers: ['Control', 'Alt'] })
    // Nothing was typed, so Escape closes the editor without a question.
    await page.locator('textarea').press('Escape')
    // The whole box is compared: neither the scroll position nor the layout may have changed after
    // the editor closed.
    await expect.poll(() => line.boundingBox()).toEqual(place)
  })

  it('keeps the draft when it could not be saved as a branch, and says why', async () => {
    await show({ id: 'u', content: text('Hi') })
    await message('u').getByText('Hi').hover()
    await message('u').getByRole('button', { name: 'Extra Actions' }).click()
    await page.getByRole('menuitem', { name: 'Edit as Branch' }).click()
    await page.fill('textarea', 'Hello')
    await page.getByRole('button', { name: 'Save as Branch' }).click()
    // This page refuses the branch, and the reason must reach the user while the editor stays
    // open.
    await page.getByText('The branch was refused', { exact: true }).waitFor()
    expect(await page.inputValue('textarea')).toBe('Hello')
  })

  it('loses nothing to a reload or to Escape', async () => {
    await show({ id: 'u', content: text('Hi') })
    await message('u').locator('.prose').click({ modifiers: ['Control', 'Alt'] })
    await page.fill('textarea', 'Hello')
    // The draft has to come from storage now, as the page's memory is gone.
    await reload()
    await show({ id: 'u', content: text('Hi') })
    // The editor is open again without a click, because a draft exists for this message. As it
    // differs from the saved text, Escape asks first: "Cancel" goes back to the draft, "Discard"
    // drops it.
    await page.locator('textarea').press('Escape')
    await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click()
    expect(await page.inputValue('textarea')).toBe('Hello')
    await page.locator('textarea').press('Escape')
    await page.getByRole('dialog').getByRole('button', { name: 'Discard' }).click()
    await message('u').getByText('Hi').waitFor()
  })
})

describe('code', () => {
  const block = (code: string) => `\`\`\`js\n${code}\n\`\`\``

  it('has its colours, also after an edit', async () => {
    const colours = () => message('a').locator('[data-code-content] span[style]').count()
    await show(reply('a', block('const a = 1')))
    await message('a').getByRole('button', { name: 'Show JavaScript Code' }).click()
    await expect.poll(colours).toBeGreaterThan(1)
    await page.evaluate(text => (globalThis as unknown as MessagesPage).changeMessage('a', { content: [{ type: 'text', text }] }), block('let b = 2 // more'))
    // Waits for the new code first, or the colours of the old code would satisfy the next check.
    await expect.poll(() => message('a').locator('[data-code-content]').textContent()).toContain('let b')
    await expect.poll(colours).toBeGreaterThan(1)
  })

  it('has its colours where one reads, however long it is, and stays one text', async () => {
    // The comment fills 151 lines and the constants 2000 more, so the code is far longer than what
    // fits into view.
    const code = `/* ${'so it goes on\n'.repeat(150)}*/\n${Array.from({ length: 2000 }, (_, line) => `const a${line} = ${line}`).join('\n')}`
    await show(reply('a', block(code)))
    await message('a').getByRole('button', { name: 'Show JavaScript Code' }).click()
    const content = message('a').locator('[data-code-content]')
    const lines = content.locator('.line')
    await expect.poll(() => lines.count()).toBeGreaterThan(50)
    // Of more than 2100 lines, fewer than 500 have elements of their own: colouring is limited to
    // the parts near the reader.
    expect(await lines.count()).toBeLessThan(500)
    // A comment that begins in the part above keeps its colour in the next part.
    const [comment] = await lines.first().locator('span').evaluateAll(([first]) => [first!.getAttribute('style')])
    await content.evaluate(element => element.children[1]!.scrollIntoView())
    // The next piece may not be coloured yet. The short timeout and the empty text in place of an
    // error let the poll look again instead of waiting long for one element.
    await expect.poll(() => content.locator('.code-piece').nth(1).locator('.line span').first().getAttribute('style', { timeout: 1000 }).catch(() => '')).toBe(comment)
    await message('a').locator('.prose').evaluate(element => element.lastElementChild!.scrollIntoView({ block: 'end' }))
    await lines.filter({ hasText: 'a1999 =' }).waitFor()
    // Parts that are not coloured must still hold their plain text, so that the whole reads as one
    // text, without gaps or repeats.
    expect(await content.textContent()).toBe(code)
  })

  it('stays open in a reply that one has watched, until the page is loaded anew', async () => {
    const bar = message('a').getByRole('button', { name: 'Show JavaScript Code' })
    await show(reply('a', block('run()'), { extras: { isStreaming: true } }))
    await message('a').getByText('run()').waitFor()
    await page.evaluate(() => (globalThis as unknown as MessagesPage).changeMessage('a', { extras: { isStreaming: false } }))
    await page.waitForTimeout(300)
    // Another message takes the reply's place, so the reply is built anew below, this time without
    // streaming. That its code is still open must be remembered outside the reply itself.
    await show(reply('b', 'Another'))
    await show(reply('a', block('run()')))
    await message('a').getByText('run()').waitFor()
    // The bar with this button stands for closed code, so it must not be visible while the code is
    // open.
    expect(await bar.isVisible()).toBe(false)
    await reload()
    // The reload left the storage alone, and yet the code is closed again: that it was open is
    // kept for the life of the page, not stored.
    await show(reply('a', block('run()')))
    await bar.waitFor()
  })
})

it('keeps a source open that was clicked, until the next click', async () => {
  await show(reply('a', 'Said.[1]', { extras: { sources: [{ url: 'https://x.invalid', siteName: 'Site', title: 'Title' }] } }))
  const card = page.getByRole('dialog').getByText('Title')
  await page.click('.source-citation')
  await card.waitFor()
  await page.mouse.move(5, 5)
  // Gives a card that would close after the pointer has left the time to do so. Checked at once,
  // it would be visible in either case.
  await page.waitForTimeout(400)
  expect(await card.isVisible()).toBe(true)
  await page.click('.source-citation')
  await card.waitFor({ state: 'hidden' })

  // The keyboard reaches into the source's card, and Escape leads back.
  await page.locator('.source-citation').press('Enter')
  await card.waitFor()
  await page.keyboard.press('Tab')
  // Looks from the focused element up to the dialog around it. With the focus outside the card,
  // this gives undefined and the check fails.
  expect(await page.evaluate(() => document.activeElement!.closest('[role=dialog]')?.textContent)).toContain('Site')
  await page.keyboard.press('Escape')
  await expect.poll(() => page.evaluate(() => document.activeElement!.className)).toContain('source-citation')
})

it('offers no other reply while something else holds the chat', async () => {
  await show({ id: 'u', content: text('Hi') })
  await message('u').getByText('Hi').hover()
  await message('u').getByRole('button', { name: 'Resend' }).waitFor()
  // Makes the page act as if something else were using the chat. The button that offered "Resend"
  // must then say what one is waiting for.
  await page.evaluate(() => (globalThis as unknown as MessagesPage).holdSplit())
  await message('u').getByRole('button', { name: 'Wait until the reply is complete' }).waitFor()
})

it('asks before it deletes, unless Shift is held', async () => {
  await show({ id: 'u', content: text('Hi') })
  await message('u').getByText('Hi').hover()
  const button = message('u').getByRole('button', { name: 'Delete Message' })
  await button.click()
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click()
  // Neither opening the question nor cancelling it may have deleted anything.
  expect(await calls()).toEqual([])
  // The dialog took the pointer away from the message, so it is hovered again to reach its button.
  await message('u').hover()
  await page.keyboard.down('Shift')
  await button.click()
  await page.keyboard.up('Shift')
  // With Shift held, the click deletes directly. Had a question appeared, the call would be
  // missing here.
  expect(await calls()).toEqual([['DELETE_CURRENT_MESSAGE', 'u']])
})

it('makes only the messages near the visible part, and jumps to any other', async () => {
  await page.evaluate(() => {
    // Builds a chain of 2001 messages in which each is the child of the one before. Their lengths
    // differ, from one paragraph to seven: message 9 has 1 + 9 % 7 = 3. A list that took all
    // heights for equal would miss the target of a jump. The chain is built in the page, which
    // spares sending so deep a structure there.
    const node = (index: number): SampleMessage => ({ id: `m${index}`, content: [{ type: 'text', text: `Message ${index}\n\n`.repeat(1 + index % 7) }], children: index < 2000 ? [node(index + 1)] : [] })
    ;(globalThis as unknown as MessagesPage).showMessages([node(0)])
  })
  await page.getByText('Message 1', { exact: true }).first().waitFor()
  // All other messages are there for screen readers alone.
  expect(await page.locator('article:not(.sr-only)').count()).toBeLessThan(60)
  // The target lies about a thousand messages away and is not drawn yet. It should come to rest
  // with its top about 80 pixels below the window's edge.
  await page.evaluate(() => (globalThis as unknown as MessagesPage).scrollToMessage('m1000'))
  await message('m1000').locator('.prose').first().waitFor()
  // On a busy machine, the messages above may still grow by a few pixels after the jump.
  await expect.poll(() => message('m1000').evaluate(element => Math.abs(element.getBoundingClientRect().top - 80))).toBeLessThan(10)
})

it('copies also the messages that are not drawn, as they read', async () => {
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  // The twenty paragraphs at the end make each reply tall, so that most of the thirty lie outside
  // the visible part.
  const words = (index: number) => `**Reply ${index}**\n\n1. one\n2. two\n\n${'more\n\n'.repeat(20)}`
  // What a coding agent said lies in the events of its turn.
  const ofAgent: Partial<SampleMessage> = { content: [], extras: { agentModeData: { messageType: 'agent', turnEvents: [{ type: 'assistant_output', content: words(20) }] } } }
  // Holds a document with code in it, and more formulas than a text may have with all their HTML.
  const long = `\`\`\`markdown\n\`\`\`sh\nls\n\`\`\`\n\`\`\`\n\n${words(12)}${'$\\frac{a}{b}$\n\n'.repeat(120)}`
  // Replies 12 and 20 are the special ones. For the others, the spread of false adds nothing; for
  // reply 20, it replaces the content with an empty list, so its words can be found in the agent's
  // events alone.
  const node = (index: number): SampleMessage => reply(`m${index}`, index === 12 ? long : words(index), { ...index === 20 && ofAgent, children: index < 30 ? [node(index + 1)] : [] })
  await show(node(1))
  // Selecting too early would miss replies. Each of the thirty must either be drawn with its list
  // or be present for screen readers.
  await expect.poll(() => page.locator('article:is(.sr-only, :has(ol))').count()).toBe(30)
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Control+c')
  const copied = await page.evaluate(() => navigator.clipboard.readText())
  // Counts replies whose copy reads like the drawn text: no asterisks around the first line, and
  // numbers before the list's items. All thirty must match, also the one with the long document
  // and the one that speaks through events.
  expect(copied.match(/^Reply \d+\n+1\. one\n2\. two$/gm)).toHaveLength(30)
})

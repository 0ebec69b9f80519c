/*
 * Checks in the running program what a conversation keeps for its reader: the place in the text,
 * drafts, focus, open edits and the chosen branch. Many tests share the stored conversations of
 * openProgram and reach messages by their ids, as in #message-b4, while others store conversations
 * made for one case. Places are measured once the page has come to rest and compared within a few
 * pixels, and what still moves is polled. The scroll tests depend on texts that are higher than
 * the window.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { placeAtRest } from './placeAtRest.ts'
import { openWorkspace } from './storedWorkspace.ts'

/**
 * 80 lines are enough for the block to be folded behind a bar, which the first test opens.
 */
const code = `\`\`\`js\n${'run()\n'.repeat(80)}\`\`\``
/**
 * 12 characters repeated 120 times give 1440 characters without a line break, so that whatever is
 * selected within such a message is a part of this string.
 */
const long = 'Many words. '.repeat(120)

async function openProgram(): Promise<{ page: Page, open: (conversationId: string) => Promise<unknown> }> {
  const { page, open } = await openWorkspace(({ addProvider, addConversation }, endpoint) => {
    addProvider(endpoint, ['m-ok'])
    addConversation({ id: 'old', title: 'Old talk', model: 'm-ok', archivedAt: '2026-01-01 10:00:00', chats: { a: [{ id: 'a1', text: 'Hi' }] } })
    addConversation({ id: 'short', title: 'Short talk', model: 'm-ok', chats: { s: [{ id: 's1', text: 'Hi' }, { id: 's2', parent: 's1', text: 'Hello' }] } })
    addConversation({ id: 'paired', title: 'Paired talk', model: 'm-ok', chats: {
      c: [{ id: 'c1', text: 'Hi' }],
      d: [{ id: 'd1', text: 'Hi' }, { id: 'd2', parent: 'd1', text: `${long}\n\n`.repeat(8) }],
    } })
    // Two branches leave b1: b2, b3, b4 and b2b, b3b, b4b. As b2b is twice as long as b2, a switch
    // between them changes the heights, and the arrows would move if the list did not hold them.
    addConversation({ id: 'forked', title: 'Forked talk', model: 'm-ok', chats: { b: [
      { id: 'b1', text: long },
      { id: 'b2', parent: 'b1', text: long },
      { id: 'b2b', parent: 'b1', text: `${long}\n\n${long}` },
      { id: 'b3', parent: 'b2', text: long },
      { id: 'b3b', parent: 'b2b', text: long },
      { id: 'b4', parent: 'b3', text: code },
      { id: 'b4b', parent: 'b3b', text: `${long}\n\n${long}` },
    ] } })
  })
  return { page, open: id => open(`/c/t/${id}`) }
}

it('takes a conversation out of the archive when one goes on with it, and leaves the reader where he is', async () => {
  const { page, open } = await openProgram()
  await open('old')
  const notice = page.getByText('This conversation is archived.')
  await notice.waitFor()
  await page.getByPlaceholder('Write a message').fill('Still there?')
  await page.getByRole('button', { name: 'Show extra add-ons' }).click()
  // The key goes to whatever has the focus. The message is sent only if the press on the button
  // before has left the focus to the field.
  await page.keyboard.press('Enter')
  await notice.waitFor({ state: 'detached' })
  await page.getByRole('treeitem', { name: 'Old talk' }).first().waitFor()

  await open('forked')
  const bar = page.getByRole('button', { name: 'Show JavaScript Code' })
  await bar.waitFor()
  const before = await placeAtRest(bar)
  await bar.click()
  const firstLine = page.locator('#message-b4 [data-code-content]')
  // The first line of the code has to appear about where the bar was, so that one reads on from
  // there and is not taken to the end of the block.
  await expect.poll(async () => Math.abs((await firstLine.boundingBox())!.y - before)).toBeLessThan(60)
  const read = await placeAtRest(firstLine)
  await page.getByPlaceholder('Write a message').press('PageUp')
  // PageUp is pressed in the field but has to scroll the chat, which moves the line down by more
  // than 300 pixels.
  await expect.poll(async () => (await firstLine.boundingBox())!.y - read).toBeGreaterThan(300)

  const arrow = (id: string, name: string) => page.locator(`#message-${id}`).getByRole('button', { name })
  await page.locator('#message-b3').evaluate(message => message.scrollIntoView({ block: 'center' }))
  const place = await placeAtRest(arrow('b2', 'Next branch'))
  // After a switch the arrow belongs to another message and has another name. Both have to stand
  // at the same height, so that one can press again without moving the pointer.
  const arrows = { b2: arrow('b2', 'Next branch'), b2b: arrow('b2b', 'Previous branch') }
  // Also on the way back, to a message whose height is known by now.
  for (const [from, to] of [['b2', 'b2b'], ['b2b', 'b2'], ['b2', 'b2b']] as const) {
    await arrows[from].click()
    await expect.poll(async () => Math.abs((await arrows[to].boundingBox())!.y - place)).toBeLessThan(2)
  }

  // The message also keeps its place after a look at another conversation.
  for (const title of ['Short talk', 'Forked talk']) {
    await page.getByRole('treeitem', { name: title }).first().click()
    await page.locator(title === 'Short talk' ? '#message-s2 .prose' : '#message-b2b .prose').waitFor()
  }
  expect(Math.abs(await placeAtRest(arrows.b2b) - place)).toBeLessThan(4)
  // A reload drops what the page holds in memory, so the branch and the place in it have to come
  // back from storage.
  await page.reload()
  await page.locator('#message-b2b .prose').waitFor()
  expect(Math.abs(await placeAtRest(arrows.b2b) - place)).toBeLessThan(4)
})

it('puts the whole conversation on paper, dark on white, and nothing around it', async () => {
  const { page, open } = await openProgram()
  await open('forked')
  await page.locator('#message-b4 .prose').waitFor()
  const colour = () => page.locator('#message-b4 .prose').evaluate(text => getComputedStyle(text).color)
  // Taken on screen before the dark scheme is switched on, as the measure for the colour on paper.
  const onWhite = await colour()
  await page.emulateMedia({ media: 'print', colorScheme: 'dark' })
  const [list, paper, text] = await page.locator('.on-paper').evaluate(list => [list.clientHeight, document.documentElement.scrollHeight, list.scrollHeight])
  // The text has to be higher than the window, or the next comparison would prove nothing: a list
  // without anything to scroll has equal heights on screen, too.
  expect(text).toBeGreaterThan(page.viewportSize()!.height)
  // The list is as high as its content, so nothing is cut off, and the document is no higher than
  // the list, so nothing else takes up paper.
  expect([list, paper]).toEqual([text, text])
  expect(await page.getByRole('treeitem').first().isVisible()).toBe(false)
  expect(await colour()).toBe(onWhite)
})

it('ends a selection at the edge of the chat when the pointer has left it', async () => {
  const { page, open } = await openProgram()
  await open('forked')
  const text = page.locator('#message-b3 .prose')
  await text.scrollIntoViewIfNeeded()
  await placeAtRest(text)
  const { x, y } = (await text.boundingBox())!
  await page.mouse.move(x + 200, y + 30)
  await page.mouse.down()
  // The pointer ends 20 pixels from the left edge of the window, outside the chat. The steps send
  // moves in between, as a real drag does.
  await page.mouse.move(20, y + 60, { steps: 5 })
  await page.mouse.up()
  const selected = await page.evaluate(() => String(getSelection()))
  // Needed before the next check, because every string contains the empty one. The next check then
  // shows that no text from outside the message was taken along.
  expect(selected).not.toBe('')
  expect(long).toContain(selected)

  // Three clicks select a whole paragraph, up to what follows behind the chat.
  await open('short')
  await page.locator('#message-s2 .prose p').click({ clickCount: 3, position: { x: 5, y: 10 } })
  // trim drops line breaks, which the selection of a whole paragraph can have at its end.
  expect(await page.evaluate(() => String(getSelection()).trim())).toBe('Hello')
})

it('leaves chats side by side where one reads them while one looks elsewhere', async () => {
  const { page, open } = await openProgram()
  // At this width both chats have room side by side, while at 700, used below, only one has.
  await page.setViewportSize({ width: 1000, height: 900 })
  await open('paired')
  const last = page.locator('#message-d2 .prose p').last()
  await last.waitFor()
  // The wheel acts on what is under the pointer, so the pointer first goes to the list of the
  // second chat. Scrolling up takes it away from its end, where a lost place could go unnoticed.
  await page.locator('.on-paper').last().hover()
  await page.mouse.wheel(0, -1500)
  const place = await placeAtRest(last)
  for (const title of ['Short talk', 'Paired talk'])
    await page.getByRole('treeitem', { name: title }).first().click()
  await last.waitFor()
  expect(Math.abs(await placeAtRest(last) - place)).toBeLessThan(4)

  // In a narrow window only the other chat shows.
  await page.setViewportSize({ width: 700, height: 900 })
  await last.waitFor({ state: 'hidden' })
  await page.setViewportSize({ width: 1000, height: 900 })
  await last.waitFor()
  expect(Math.abs(await placeAtRest(last) - place)).toBeLessThan(4)
})

it('stays with what one has opened where all messages fit into the window', async () => {
  const { page, open } = await openProgram()
  await open('short')
  const reply = page.locator('#message-s2')
  await reply.click()
  // The reply grows like a part that loads when opened: first by a line that waits, then by the whole content.
  for (const height of [10, 3000]) {
    // First 10 and then 3000 pixels are added, more than the window holds. A chat that kept
    // following its end would push the top of the reply out at the upper edge.
    await reply.evaluate((element, height) => element.append(Object.assign(document.createElement('div'), { style: `height: ${height}px` })), height)
    // Gives the list time to react to the small growth before the large one comes.
    await page.waitForTimeout(300)
  }
  expect((await reply.boundingBox())!.y).toBeGreaterThan(0)
})

it('leads into the open new conversation, with all that stands there, when another one is wanted', async () => {
  const { page, open } = await openProgram()
  await open('new')
  const fields = page.getByPlaceholder('Write a message')
  await page.getByRole('button', { name: 'New Split Chat' }).click()
  await fields.nth(1).fill('Half a thought')
  // The first press adds the project to the address, the second leaves the address as it is.
  for (const time of ['once', 'again']) {
    // Takes the focus out of the fields, so that the keys have to bring it back each time.
    await page.getByRole('treeitem').first().focus()
    await page.keyboard.press('Control+Shift+O')
    // The message names the press, once or again, at which the focus failed to arrive.
    await expect.poll(() => page.evaluate(() => document.activeElement?.matches('[data-composer]')), { message: time }).toBe(true)
    expect(await fields.nth(1).inputValue()).toBe('Half a thought')
  }
  // After a look elsewhere one writes on in the same chat.
  await page.keyboard.press('Control+,')
  await page.waitForURL('**/settings/**')
  await page.goBack()
  // Looks at the focused element and not at a certain field: after the way back, the focus has to
  // be in the second split, where the text was typed.
  await expect.poll(() => page.evaluate(() => (document.activeElement as HTMLTextAreaElement).value)).toBe('Half a thought')
})

it('begins a new conversation where the address names one that is not in this workspace', async () => {
  const { page, open } = await openProgram()
  await open('elsewhere')
  await page.getByText('This conversation cannot be found.').first().waitFor()
  await page.waitForURL('**/c/t/new')
  // Turning back at once gives up the conversation that was still loading.
  await page.getByRole('treeitem', { name: 'Short talk' }).first().click()
  await page.waitForURL('**/c/t/short')
  await page.goBack()
  // Nothing on the page tells when the conversation that was given up would have arrived. A second
  // leaves it time to show up wrongly before one writes.
  await page.waitForTimeout(1000)
  const box = page.getByPlaceholder('Write a message')
  await box.fill('Hello')
  await box.press('Enter')
  await page.getByRole('article').getByText('You said: Hello').waitFor()
  // The lookahead turns down both new and elsewhere, so sending must have led to another address
  // than these two.
  expect(page.url()).toMatch(/\/c\/t\/(?!new|elsewhere)\S+$/)
})

it('keeps what was typed while one looks elsewhere, and edits the last prompt with a quick command', async () => {
  const { page, open } = await openProgram()
  await open('forked')
  const box = page.getByPlaceholder('Write a message')
  const talk = page.getByRole('treeitem', { name: 'Forked talk' }).first()
  await talk.waitFor()
  await box.fill('Not yet')
  await page.getByRole('button', { name: 'New Conversation' }).first().click()
  // The new prompt takes the focus a moment later, and would take the next letters, too.
  await expect.poll(() => box.evaluate(field => (field as HTMLTextAreaElement).value === '' && field === document.activeElement)).toBe(true)
  await talk.click()
  await expect.poll(() => box.inputValue()).toBe('Not yet')
  // Types without a click into the field. The letters arrive at the end of the draft only if
  // coming back has put the focus and the cursor there.
  await page.keyboard.type(' ready')
  await expect.poll(() => box.inputValue()).toBe('Not yet ready')

  await box.fill('Hello')
  await box.press('Enter')
  await page.getByRole('article').getByText('You said: Hello').waitFor()
  // The string holds two characters, a backslash and an e. Sent like a message, it opens the last
  // prompt for editing.
  await box.fill('\\e')
  await box.press('Enter')
  const editor = page.locator('[id^=message-] textarea')
  await expect.poll(() => editor.inputValue()).toBe('Hello')
  await editor.fill('Good day')
  await editor.press('Control+Enter')
  await page.getByRole('article').getByText('You said: Good day').waitFor()
})

it('leaves a new conversation as it was while one looks at the settings, and keeps its text and files over a reload and a look elsewhere', async () => {
  const { page, open } = await openProgram()
  await open('new')
  const boxes = page.getByPlaceholder('Write a message')
  // A double click adds only one split.
  await page.getByRole('button', { name: 'New Split Chat' }).dblclick()
  await expect.poll(() => boxes.count()).toBe(2)
  await boxes.first().fill('Half a {{thing}} {{clipboard}}')
  // The label counts the filled variables: 0 of the 2 in the text, thing and clipboard.
  await page.getByRole('button', { name: '0/2' }).click()
  await page.getByRole('dialog').getByRole('textbox', { name: 'thing' }).fill('thought')
  await boxes.last().fill('Another half')
  await page.getByRole('link', { name: 'Settings' }).or(page.getByRole('button', { name: 'Settings' })).first().click()
  await page.getByRole('heading', { name: 'General' }).waitFor()
  await page.keyboard.press('Escape')
  await boxes.first().waitFor()
  // The value given for thing must not be written into the draft yet, so both texts come back
  // exactly as typed.
  expect(await boxes.evaluateAll(all => all.map(box => (box as HTMLTextAreaElement).value))).toEqual(['Half a {{thing}} {{clipboard}}', 'Another half'])
  await page.getByRole('button', { name: 'No system prompt' }).first().click()
  await page.getByRole('textbox', { name: 'System Prompt' }).fill('Be brief.')
  await boxes.first().click()
  await page.getByText('Be brief.').first().waitFor()
  // A DataTransfer with a file has to be made inside the page. The test holds just a handle to it
  // and passes that on with the drop event.
  const dataTransfer = await page.evaluateHandle(() => {
    const data = new DataTransfer()
    data.items.add(new File(['Parrots eat seeds'], 'parrots.txt'))
    return data
  })
  await boxes.first().dispatchEvent('drop', { dataTransfer })
  const file = page.getByRole('list', { name: 'Attachments' }).first().getByRole('button', { name: 'parrots.txt', exact: true })
  // The reload must not come before the file has been read, so this waits until its button no
  // longer tells of reading or converting.
  await file.filter({ hasNotText: /Reading|Converting/ }).waitFor()
  await page.reload()
  // The texts of both splits come back in the first field, in their order and with an empty line
  // between them.
  await expect.poll(() => boxes.first().inputValue()).toBe('Half a {{thing}} {{clipboard}}\n\nAnother half')
  await page.getByText('Be brief.').first().waitFor()
  await file.waitFor()

  await page.getByRole('treeitem', { name: 'Short talk' }).first().click()
  await page.locator('#message-s2').waitFor()
  // The attachment belongs to the new conversation and must not show in this one. The poll allows
  // for the moment in which the page still changes.
  await expect.poll(() => file.count()).toBe(0)
  await page.getByRole('button', { name: 'New Conversation' }).first().click()
  await expect.poll(() => boxes.first().inputValue()).toBe('Half a {{thing}} {{clipboard}}\n\nAnother half')
  await file.waitFor()
  await page.getByText('Be brief.').first().waitFor()
  // What was typed for the variable has come along, though nobody has applied it, but nothing of the clipboard.
  await boxes.first().press('Enter')
  await page.getByRole('article').getByText('Half a thought {{clipboard}}').first().waitFor()
})

it('asks before the keys for removing a split delete the only chat, and lets one pick among several', async () => {
  const { page, open } = await openProgram()
  await open('forked')
  await page.locator('#message-b4').waitFor()
  await page.keyboard.press('Control+Shift+X')
  // Playwright's role dialog does not include alertdialog, so the locator accepts either.
  const question = page.getByRole('alertdialog').or(page.getByRole('dialog'))
  await question.getByText('Are you sure').waitFor()
  await question.getByRole('button', { name: 'Cancel' }).click()
  await page.getByPlaceholder('Write a message').fill('\\d')
  // A typed command asks, too. Some users send with Shift and Enter.
  await page.keyboard.press('Shift+Enter')
  await question.getByText('Are you sure').waitFor()
  await question.getByRole('button', { name: 'Cancel' }).click()
  // Cancelling has to leave the chat with its messages, both after the keys and after the typed
  // command.
  await page.locator('#message-b4').waitFor()

  const splits = page.locator('section[id^="split-"]')
  await page.getByRole('button', { name: 'New Split Chat' }).click()
  await expect.poll(() => splits.count()).toBe(2)
  // With two splits the same keys do not ask at once. They first offer a number for each split,
  // and the question comes after the choice.
  await page.keyboard.press('Control+Shift+X')
  await page.getByRole('button', { name: 'Delete split 2' }).waitFor()
  // A digit for which one holds Shift, as on French keyboards.
  await page.keyboard.press('Shift+Numpad2')
  await question.getByRole('button', { name: 'Delete' }).click()
  await expect.poll(() => splits.count()).toBe(1)
  // Split 2 was the added one, so the messages of the first have to be still there.
  await page.locator('#message-b4').waitFor()
})

it('keeps a system prompt that is being written, also when the page is loaded anew, until it is shared with the splits in sync', async () => {
  const { page, open } = await openProgram()
  await open('forked')
  const none = page.getByRole('button', { name: 'No system prompt' })
  // Opens the drawer and returns its field. The button has this name only while no system prompt
  // is applied, so finding it also shows that the text is still a draft.
  const write = async () => {
    await none.first().click()
    return page.getByRole('textbox', { name: 'System Prompt' })
  }
  // The text is neither applied nor closed away before the reload, so it must have been stored
  // during the writing.
  await (await write()).fill('Be br')
  await page.reload()
  await expect.poll(async () => (await write()).inputValue()).toBe('Be br')

  const drawer = page.getByRole('dialog', { name: 'System Prompt' })
  // A press on the drawer's title does not apply the text.
  await drawer.getByRole('heading').click()
  await drawer.getByRole('button', { name: 'Close' }).click()
  await page.getByRole('button', { name: 'New Split Chat' }).click()
  await expect.poll(() => none.count()).toBe(2)
  // The new split is in sync by itself.
  await page.getByRole('button', { name: 'Sync with other splits', pressed: false }).click()
  await (await write()).fill('Be brief')
  await drawer.getByRole('button', { name: 'Apply and share' }).click()
  await page.getByRole('menuitem', { name: 'Apply and share' }).click()
  // Before, two buttons told of a missing prompt, one in each split. None may be left, which shows
  // that the text has reached both.
  await expect.poll(() => none.count()).toBe(0)
})

it('shows an edit that was left open, and no empty room below it', async () => {
  // 12 paragraphs of 1440 characters are far higher than a field with two letters. If the message
  // kept the height of its old text, a large gap would stand below the field.
  const { page } = await openWorkspace(({ addConversation }) => addConversation({ id: 'talk', title: 'Talk', model: 'm-ok', chats: { a: [{ id: 'a1', text: `${long}\n\n`.repeat(12) }] } }), { path: '/c/t/talk' })
  const message = page.locator('#message-a1')
  // The buttons come once the pointer moves over a message that is drawn.
  await message.locator('.prose p').first().waitFor()
  await message.hover()
  await message.getByRole('button', { name: 'Edit Raw Markdown' }).click()
  await message.getByRole('textbox').fill('Ho')
  // Leaves time for the unfinished edit to be stored before the page is loaded anew.
  await page.waitForTimeout(1000)
  await page.reload()
  await expect.poll(() => message.getByRole('textbox').inputValue()).toBe('Ho')
  const [around, editor] = [await message.boundingBox(), await message.getByRole('textbox').boundingBox()]
  expect(around!.height - editor!.height).toBeLessThan(200)
})

it('shows what the search has found, also at the end of a long message far away', async () => {
  // The lengths vary with the index, so heights cannot be guessed from one another: 13 % 9 is 4,
  // which gives 480 characters, and 41 % 9 is 5, which gives 600. Message 5 has its words only
  // after 12 long paragraphs, so showing its beginning would not be enough.
  const texts = Array.from({ length: 60 }, (_, index) => index === 5 ? `${`${long}\n\n`.repeat(12)}Seven wizards` : `Talk ${index}. ${long.slice(0, 120 * (index % 9))}\n\n- one\n- two\n\n${code}`)
  // Each message is the child of the one before, and the first has no parent, so the 60 texts form
  // a single line without branches.
  const { page } = await openWorkspace(({ addConversation }) => addConversation({ id: 'talk', title: 'Talk', model: 'm-ok', chats: { a: texts.map((text, index) => ({ id: `a${index}`, parent: index ? `a${index - 1}` : undefined, text })) } }), { path: '/c/t/talk' })
  await page.locator('#message-a59 .prose').waitFor()
  await page.getByRole('button', { name: 'Split Options' }).click()
  await page.getByRole('menuitem', { name: 'Search' }).click()
  // The order makes the list jump up and down over long distances, from message 5 to 41, back to
  // 13 and on to 30. The first text is in lower case, although the message has a capital, so case
  // must not matter.
  for (const text of ['seven wizards', 'Talk 41.', 'Talk 13.', 'Talk 30.']) {
    // Selects the text of the search before, so that typing replaces it.
    await page.keyboard.press('Control+a')
    await page.keyboard.type(text)
    const match = page.locator('mark[data-chat-search]').filter({ hasText: new RegExp(text, 'i') })
    await match.waitFor()
    const y = await placeAtRest(match)
    // The match has to lie in the visible part of the window. The text stands in the array only to
    // tell in a failure which search it was.
    expect([text, y > 72, y < page.viewportSize()!.height]).toEqual([text, true, true])
  }
})

it('lets one scroll on from a message that one has jumped to where it was folded away, and shows what one sends then', async () => {
  const texts = Array.from({ length: 30 }, (_, index) => index === 10 ? 'Quokkas' : long)
  const { page } = await openWorkspace(({ addProvider, addConversation }, endpoint) => {
    addProvider(endpoint, ['m-ok'])
    addConversation({ id: 'talk', title: 'Talk', model: 'm-ok', chats: { a: texts.map((text, index) => ({ id: `a${index}`, parent: index ? `a${index - 1}` : undefined, text })) } })
  }, { path: '/c/t/talk' })
  await page.locator('#message-a29 .prose').waitFor()
  const box = page.getByPlaceholder('Write a message')
  // Typed before everything else, so that at the end a single Enter sends it, after the folding
  // and the jump.
  await box.fill('Hello')
  const last = page.locator('#message-a29')
  await last.hover()
  await last.getByRole('button', { name: 'Extra Actions' }).click()
  await page.getByRole('menuitem', { name: 'Fold Messages Above' }).click()
  // The messages a0 to a28 lie above the last one, which makes 29.
  await page.getByText('29 earlier messages').waitFor()
  await page.keyboard.press('Control+k')
  await page.getByRole('combobox', { name: 'Command Palette' }).fill('quokkas')
  await page.getByRole('option', { name: 'Talk' }).first().click()
  // This message is the shortest of all. The check below wants its top between 0 and 400 pixels,
  // that is, within 200 of 200.
  const found = page.locator('#message-a10')
  // Messages that were folded away stand below the edge for a moment, before the list goes to the wanted one.
  await expect.poll(async () => Math.abs((await found.boundingBox())!.y - 200)).toBeLessThan(200)
  // Waits until the closing palette no longer takes the turn of the wheel.
  await found.hover()
  await page.mouse.wheel(0, 1500)
  // From at most 400, the turn of 1500 leads to about -1100. A list that still held on to the
  // message would bring it back into view.
  expect(await placeAtRest(found)).toBeLessThan(-500)

  await box.press('Enter')
  const reply = page.getByRole('article').getByText('You said: Hello')
  await reply.waitFor()
  // Sending has to lead from the middle of the conversation back to its end, or the reply would
  // stand below the window.
  await expect.poll(async () => (await reply.boundingBox())!.y).toBeLessThan(page.viewportSize()!.height)
})

it('shows the chat that one used last, and the place in it, where only one has room', async () => {
  // Makes 12 messages in a row, named after their chat, from x0 to x11, each the child of the one
  // before.
  const messages = (chat: string) => Array.from({ length: 12 }, (_, index) => ({ id: `${chat}${index}`, parent: index ? `${chat}${index - 1}` : undefined, text: long }))
  const { page } = await openWorkspace(({ addConversation }) => {
    addConversation({ id: 'pair', title: 'Pair', model: 'm-ok', chats: { x: messages('x'), y: messages('y'), z: [] } })
    addConversation({ id: 'short', title: 'Short talk', model: 'm-ok', chats: { s: [{ id: 's1', text: 'Hi' }] } })
  }, { path: '/c/t/pair' })
  await page.setViewportSize({ width: 700, height: 900 })
  const message = page.locator('#message-y6')
  await page.getByRole('tab', { name: '2' }).click()
  await page.locator('#message-y11 .prose').waitFor()
  // Puts the pointer over the chat, so that the wheel scrolls it up and away from its end.
  await page.mouse.move(350, 400)
  await page.mouse.wheel(0, -2000)
  const place = await placeAtRest(message)
  for (const title of ['Short talk', 'Pair']) {
    // At this width the list of conversations has to be opened by keys before each choice.
    await page.keyboard.press('Control+b')
    await page.getByRole('treeitem', { name: title }).first().click()
    await page.locator(title === 'Pair' ? '#message-y6 .prose' : '#message-s1 .prose').waitFor()
  }
  await expect.poll(async () => Math.abs((await message.boundingBox())!.y - place)).toBeLessThan(4)
  // Beside it, the empty chat does not take what one writes on.
  await page.setViewportSize({ width: 1440, height: 900 })
  await page.keyboard.press('Control+,')
  await page.waitForURL('**/settings/**')
  await page.goBack()
  await placeAtRest(message)
  await page.keyboard.type('On')
  // The field carries the id of its chat. The text was typed without a click, so the focus must
  // have come back to y and not to x or the empty z.
  expect(await page.locator('#y').inputValue()).toBe('On')
})

it('leaves who reads one answer of a crew there when the next one begins', async () => {
  // The two members use different models, so their answers can be told apart: only the one of m-ok
  // begins with "You said:".
  const { page } = await openWorkspace(({ addProvider, addPersona, addCrew }, endpoint) => {
    addProvider(endpoint, ['m-ok', 'm-markdown'])
    addPersona({ name: 'Ada', text: 'You talk.', model: 'm-markdown' })
    addPersona({ name: 'Bob', text: 'You are quick.', model: 'm-ok' })
    addCrew({ name: 'Pair', members: ['Ada', 'Bob'] })
  })
  await page.getByRole('button', { name: 'More ways to start' }).click()
  await page.getByRole('menuitem', { name: 'New Crew Conversation' }).click()
  await page.getByText('Select a crew', { exact: true }).click()
  await page.getByRole('option', { name: 'Pair' }).click()
  await page.getByPlaceholder('Write a message').fill('Who are you?')
  await page.keyboard.press('Enter')
  const prompt = page.locator('article').getByText('Who are you?')
  // The prompt leaves the window at the top, which shows that the first answer is long and that
  // the chat follows it. Only then does scrolling up mean that the reader stays behind.
  await expect.poll(async () => (await prompt.boundingBox())!.y).toBeLessThan(-200)
  await page.mouse.move(800, 400)
  await page.mouse.wheel(0, -9000)
  // This text belongs to Bob's answer, so from here on the next one has begun. The prompt must
  // still be in view after that.
  await page.getByRole('article').getByText('You said:').waitFor()
  expect((await prompt.boundingBox())!.y).toBeGreaterThan(0)
})

/*
 * Drives the mini map of one stored chat: jumps, a change of branch, hiding a message, and the
 * button that replaces the map when it is off. The steps share one page, so each begins with the
 * scroll position and branch that the previous one left.
 */
import { expect, it } from 'vitest'
import { openWorkspace } from './storedWorkspace.ts'

it('leads through a long chat, its branches, and what is chosen in it', async () => {
  const long = 'A sentence that takes its room on the page. '.repeat(40)
  // A chain in which each message answers the one before; the long text in every second one makes
  // the page tall enough to scroll.
  const messages = Array.from({ length: 12 }, (_, index) => ({ id: `m${index}`, parent: index ? `m${index - 1}` : undefined, text: `Message ${index}. ${index % 2 ? long : ''}` }))
  // The extra message shares the parent m10 with m11, so the chat ends in two alternatives.
  const { page, open } = await openWorkspace(({ addConversation }) => addConversation({ id: 'talk', title: 'Talk', model: 'm-ok', chats: { a: [...messages, { id: 'other', parent: 'm10', text: 'Another answer' }] } }), { path: '/c/t/talk' })
  const map = page.getByRole('region', { name: 'Mini Map' })

  await page.getByRole('button', { name: 'Open mini map' }).click()
  // The escaped dot keeps "Message 10." and "Message 11." from matching.
  await map.getByRole('button', { name: /Message 1\./ }).click()
  await expect.poll(() => page.locator('#message-m1').evaluate(element => Math.abs(element.getBoundingClientRect().top) < 300)).toBe(true)
  // After a jump, the focus stays in the mini map, also once the page has stopped scrolling.
  await page.waitForTimeout(1500)
  expect(await map.locator(':focus').textContent()).toContain('Message 1.')

  // Who presses on meanwhile is not led back.
  await map.getByRole('button', { name: /Message 5\./ }).click()
  await map.getByRole('button', { name: 'Jump to bottom' }).click()
  await page.waitForTimeout(1500)
  await map.getByRole('button', { name: 'At bottom' }).waitFor()

  await map.getByRole('button', { name: /[12]\/2/ }).click()
  // Taking the last entry here and the first one below makes the two choices differ, whichever
  // branch was shown at the start.
  await page.getByRole('menuitem').filter({ hasText: /^A[12] \(Assistant\)$/ }).last().click()
  const last = await map.getByRole('listitem').last().textContent()
  await map.getByRole('button', { name: /[12]\/2/ }).click()
  await page.getByRole('menuitem').filter({ hasText: /^A[12] \(Assistant\)$/ }).first().click()
  await expect.poll(() => map.getByRole('listitem').last().textContent()).not.toBe(last)

  await map.getByRole('checkbox').nth(1).click()
  await map.getByRole('button', { name: '1', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Hide', exact: true }).click()
  // Either branch has twelve messages, m0 to m10 and one of the two endings; hiding one leaves
  // eleven.
  await map.getByText('11 entries').waitFor()

  // With the mini map switched off, a button leads to the beginning of the chat instead.
  await open('/settings')
  await page.getByRole('switch', { name: 'Mini Map' }).click()
  await open('/c/t/talk')
  await page.getByRole('button', { name: 'Jump to top' }).click()
  // While the chat is scrolled down, the first message lies above the window and its top is
  // negative.
  await expect.poll(() => page.locator('#message-m0').evaluate(element => element.getBoundingClientRect().top)).toBeGreaterThan(0)
})

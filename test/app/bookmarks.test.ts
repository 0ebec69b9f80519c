/*
 * Follows bookmarks from the moment they are set until they are removed or their target has moved.
 * One test goes through three stored conversations: a message in the first is bookmarked, found
 * from the second and let go again, and a split of the third is bookmarked and then moved away.
 * The steps build on each other, so their order matters.
 */
import { expect, it } from 'vitest'
import { openWorkspace } from './storedWorkspace.ts'

it('leads back to a bookmarked message, and lets it go', async () => {
  const { page, open } = await openWorkspace(({ addProvider, addConversation }) => {
    // No prompt is sent in this test, so the provider needs no server that answers.
    addProvider('http://127.0.0.1:9/v1', ['m-ok'])
    addConversation({ id: 'animals', title: 'Animals', model: 'm-ok', chats: { a: [{ id: 'question', text: 'Where do quokkas live?' }] } })
    addConversation({ id: 'weather', title: 'Weather', model: 'm-ok', chats: { b: [] } })
    addConversation({ id: 'pair', title: 'Pair', model: 'm-ok', chats: { left: [{ id: 'moles', text: 'Moles dig.' }], right: [{ id: 'wombats', text: 'Wombats dig.' }] } })
  }, { path: '/c/t/animals' })
  const message = page.getByText('Where do quokkas live?')
  await message.hover()
  // The locator is looked up anew at each use. At the end of the removal it must find the button
  // under this name again.
  const mark = page.getByRole('button', { name: 'Bookmark', exact: true })
  await mark.first().click()
  await page.getByText('Message Bookmarked').first().waitFor()

  await open('/c/t/weather')
  await page.getByRole('button', { name: 'Bookmarks', exact: true }).click()
  await page.getByRole('tab', { name: 'Messages' }).click()
  await page.getByRole('button', { name: 'Animals', exact: true }).click()
  // Its row in the list says the same as the message.
  await page.getByRole('tab', { name: 'Messages' }).waitFor({ state: 'detached' })
  await message.waitFor()
  await expect.poll(() => new URL(page.url()).pathname).toBe('/c/t/animals')

  // The open message shows at once that its bookmark is gone.
  await page.getByRole('button', { name: 'Bookmarks', exact: true }).click()
  await page.getByRole('tab', { name: 'Messages' }).click()
  await page.getByRole('listitem').filter({ hasText: 'Animals' }).hover()
  await page.getByRole('button', { name: 'Remove Bookmarked Message' }).click()
  await page.getByText('Message removed from bookmarks').first().waitFor()
  await page.getByRole('tab', { name: 'Messages' }).waitFor({ state: 'detached' })
  await message.hover()
  await mark.first().waitFor()

  // A bookmark still finds a chat that has moved to another conversation.
  await open('/c/t/pair')
  // Works on the menu of the right split only, so the left one stays in the conversation.
  const choose = async (name: string) => {
    await page.locator('#split-right').getByRole('button', { name: 'Split Options' }).click()
    await page.getByRole('menuitem', { name }).click()
  }
  await choose('Bookmark Split')
  await page.getByText('Chat Bookmarked').first().waitFor()
  await choose('Move Split to New Conversation')
  // The address changes once the split has its new conversation. Reading it earlier would give the
  // old path.
  await page.waitForURL(url => !url.pathname.endsWith('/pair'))
  const { pathname } = new URL(page.url())
  await open('/c/t/weather')
  await page.getByRole('button', { name: 'Bookmarks', exact: true }).click()
  // The bookmark still bears the name it got in the old conversation, but has to lead to the new
  // address.
  await page.getByRole('button', { name: 'Split #2 Pair' }).click()
  await page.getByText('Wombats dig.').waitFor()
  expect(new URL(page.url()).pathname).toBe(pathname)
})

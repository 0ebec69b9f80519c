/*
 * Follows a shadow persona through three stored conversations, whose models answer, answer slowly
 * and fail. It is created in the first conversation and attached to the other two, so the later
 * steps rely on the name 'Log' given early on. The panel shows the outcome, and the requests that
 * the provider has recorded show how often the persona really ran and what it was given to read.
 */
import { expect, it } from 'vitest'
import { openWorkspace } from './storedWorkspace.ts'

it('watches a conversation and numbers what it notices', async () => {
  const { page, provider, open } = await openWorkspace(({ addProvider, addConversation }, endpoint) => {
    addProvider(endpoint, ['m-ok', 'm-slow', 'm-error'])
    // For 'm-ok' this makes a conversation with one chat, 'm-ok-a', in which message 'm-ok-2'
    // answers 'm-ok-1'.
    for (const model of ['m-ok', 'm-slow', 'm-error'])
      addConversation({ id: model, title: model, model, chats: { [`${model}-a`]: [{ id: `${model}-1`, text: 'Which harbour?' }, { id: `${model}-2`, parent: `${model}-1`, text: 'The northern one.' }] } })
  })
  // Waiting for the stored reply makes sure that the conversation is there before anything is
  // clicked.
  const openTalk = async (id: string) => {
    await open(`/c/t/${id}`)
    await page.getByText('The northern one.').waitFor()
  }
  // Tells runs of a persona from ordinary replies by the marker in the last message. Requests
  // without a body or messages drop out.
  const runs = () => provider.requests.map(({ body }) => body?.messages?.at(-1)?.content as string).filter(content => content?.includes('<ConversationContext>'))
  // A button has the same label as the panel, so the element type decides.
  const panel = page.getByLabel('Shadow Persona', { exact: true }).and(page.locator('aside'))
  const processNow = panel.getByRole('button', { name: 'Process Now' })

  await openTalk('m-ok')
  await page.getByRole('button', { name: 'Shadow Persona', exact: true }).click()
  await panel.getByRole('button', { name: 'Create' }).click()
  await page.getByRole('button', { name: 'Select Persona' }).click()
  await page.getByRole('button', { name: 'Add ready-made ones' }).click()
  await page.getByRole('option').first().click()
  await page.getByLabel('Shadow Persona Name').fill('Log')
  await page.getByRole('dialog').getByRole('button', { name: 'Create' }).click()

  await processNow.click()
  await panel.getByText('You said:').waitFor()
  // The list must have exactly one entry, so this also proves that creating the persona and one
  // click led to a single run.
  expect(runs()).toEqual([expect.stringContaining('<!-- Split 1 (m-ok) -->\nUser: Which harbour?\n\nAssistant (m-ok): The northern one.\n')])

  // The next reply runs the shadow persona by itself, once.
  const box = page.getByPlaceholder('Write a message')
  await box.fill('And the tide?')
  await box.press('Enter')
  await panel.getByText('2 / 2').waitFor()
  // Counted after the second version has arrived: one request from the click, one from the new
  // reply.
  expect(runs()).toHaveLength(2)
  expect(runs()[1]).toContain('Assistant (m-ok): You said: And the tide?')

  // "Locate splits" marks the splits that a shadow persona reads. A second one leaves the first one's versions alone.
  const number = page.getByRole('region', { name: 'Split 1' }).locator('.split-badge')
  await panel.getByRole('button', { name: 'Locate splits' }).click()
  // The number has to appear and then go away without a further click.
  await number.waitFor()
  await number.waitFor({ state: 'detached' })
  await panel.getByRole('button', { name: 'More actions' }).click()
  await page.getByRole('menuitem', { name: 'Create and Assign' }).click()
  await page.getByRole('button', { name: 'Select Persona' }).click()
  await page.getByRole('option').first().click()
  await page.getByLabel('Shadow Persona Name').fill('Claims')
  // An emptied interval goes back to its first value.
  await page.getByLabel('Update Trigger').click()
  await page.getByRole('option', { name: 'Every 3 Messages' }).click()
  await page.getByLabel('Message Interval').fill('')
  await page.getByRole('dialog').getByRole('button', { name: 'Create' }).click()
  // The emptied field has fallen back to 3.
  await panel.getByText('Every 3 Messages').waitFor()
  await panel.getByText('No Output Yet').waitFor()
  // The first persona still has its two versions.
  await panel.getByRole('tab', { name: 'Log (2)' }).click()
  await panel.getByText('2 / 2').waitFor()

  // A failure of the model shows in the panel, and no output is stored.
  const attach = async () => {
    await page.getByRole('button', { name: 'Shadow Persona', exact: true }).click()
    await panel.getByRole('button', { name: 'Attach Existing' }).click()
    await page.getByRole('option', { name: 'Log' }).click()
    await processNow.click()
  }
  await openTalk('m-error')
  await attach()
  await panel.getByRole('alert').getByText('out of memory').waitFor()
  await panel.getByText('No Output Yet').waitFor()

  // A run that a reload cuts off begins anew.
  await openTalk('m-slow')
  await attach()
  // The reload has to fall into the middle of the answer, so the first words are awaited.
  await panel.getByText('One word').waitFor()
  await page.reload()
  await panel.getByText('Analyzing').waitFor()
  await panel.getByText('time to stop.').waitFor()
  // The button is back once the run is over, and by then an output must be there.
  await processNow.waitFor()
  await panel.getByText('No Output Yet').waitFor({ state: 'detached' })
}, 180_000)

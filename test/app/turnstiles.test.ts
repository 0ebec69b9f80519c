/*
 * Runs queued prompts in a chat and checks what each one sends to the model. A first queue is
 * written in the composer, a second is loaded from the starter turnstiles and runs three times,
 * with a question before it and a checkpoint in the middle. The list of requests is not emptied
 * between runs, so the indexes count on through the whole test: 0 to 3, 4 and 5, 6 and 7, then 8.
 * An added step that sends a request shifts the later ones.
 */
import { expect, it } from 'vitest'
import { openWorkspace } from './storedWorkspace.ts'

it('does what is queued one after another, and asks in between', async () => {
  const { page, provider } = await openWorkspace(({ addProvider, addConversation }, endpoint) => {
    addProvider(endpoint, ['m-ok'])
    addConversation({ id: 'talk', title: 'Talk', model: 'm-ok', chats: { a: [] } })
  }, { path: '/c/t/talk' })
  /** The last user message of each request. */
  const asked = () => provider.requests.flatMap(({ body }) => {
    // Requests without messages are left out, so they do not shift the indexes. Turning the
    // content into JSON puts it on one line, with line breaks escaped, which lets a pattern such
    // as "leaks.*house" span all of it.
    const { messages } = body as { messages?: { role: string, content: unknown }[] }
    return messages ? [JSON.stringify(messages.findLast(({ role }) => role === 'user')?.content)] : []
  })
  const composer = page.getByPlaceholder('Write a message')
  const pill = page.getByRole('group', { name: 'Turnstile' })
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()

  // What was typed for the composer's variables goes into the steps, also without "Apply".
  await composer.fill('Summarise {{what}} --c2-- --m-- Now list the risks')
  // The button is found by either of two names: one that begins with "Fill variables", or the bare
  // count "0/1".
  await page.getByRole('button', { name: /^Fill variables|^0\/1$/ }).click()
  await page.getByRole('dialog').getByRole('textbox').fill('this')
  await composer.click()
  await press('Show extra add-ons')
  await page.getByRole('button', { name: 'Turnstile', exact: true }).click({ modifiers: ['Alt'] })
  // Alt with the click queues the text without starting it, hence 0 of 3.
  await pill.getByText('0/3').waitFor()
  await pill.getByRole('button', { name: 'Run' }).click()
  await pill.getByText('3/3').waitFor()
  // Waits for the end of the run, not just for the count, before the requests are counted.
  await pill.getByRole('button', { name: 'Re-run' }).waitFor()
  // Three entries lead to four requests: the first is at index 0 and the last at index 3, with two
  // between them.
  expect(asked()).toHaveLength(4)
  expect([asked()[0], asked()[3]]).toEqual([expect.stringContaining('Summarise this'), expect.stringContaining('Now list the risks')])

  await press('Turnstile')
  await press('Clear Queue')
  await press('Clear')
  await press('Load Saved Turnstile')
  await press('Add Starter Turnstiles')
  await page.getByRole('option', { name: 'Plan, Ask Me, Carry Out' }).click()
  await pill.getByText('0/3').waitFor()
  await page.keyboard.press('Escape')
  const attach = async (name: string, text: string) => {
    // The file has to be created in the page, since a drop needs the browser's own objects. The
    // handle passes it to the event without copying it out.
    const dataTransfer = await page.evaluateHandle(([name, text]) => {
      const data = new DataTransfer()
      data.items.add(new File([text!], name!))
      return data
    }, [name, text])
    await composer.dispatchEvent('drop', { dataTransfer })
    // The file's button shows while the file is still being read, so the test waits until it no
    // longer says so. A run started earlier could miss the text.
    await page.getByRole('button', { name, exact: true }).filter({ hasNotText: /Reading|Converting/ }).waitFor()
  }
  const answer = async () => {
    await page.getByRole('textbox', { name: 'goal' }).fill('a quiet house')
    await page.getByRole('form', { name: 'Variables' }).getByRole('button', { name: 'Continue' }).click()
  }
  await attach('survey.txt', 'The roof leaks')
  // The second click lands on the button that stops the run.
  await pill.getByRole('button', { name: 'Run' }).dblclick()
  await answer()
  const checkpoint = page.getByRole('region', { name: 'Execution paused at checkpoint' })
  await checkpoint.waitFor()
  // After a reload, the steps that are left wait until the user presses "Run".
  await page.reload()
  // The one finished step must survive the reload, or the run would begin again and ask for the
  // goal.
  await pill.getByText('1/3').waitFor()
  await pill.getByRole('button', { name: 'Run' }).click()
  await checkpoint.getByRole('textbox', { name: 'remarks' }).fill('Begin with the roof')
  // Four requests from the first queue and one from this run make five, so neither the reload nor
  // "Run" has repeated the first step, and the checkpoint sends nothing until it is answered.
  expect(asked()).toHaveLength(5)
  await checkpoint.getByRole('button', { name: 'Continue' }).click()
  await pill.getByText('3/3').waitFor()
  // The file and the goal belong to the same message, at index 4. The remarks follow at index 5.
  expect([asked()[4], asked()[5]]).toEqual([expect.stringMatching(/The roof leaks.*a quiet house/), expect.stringContaining('Begin with the roof')])

  // The next run uses the newly attached file alone.
  await attach('second.txt', 'The cellar is wet')
  await pill.getByRole('button', { name: 'Re-run' }).click()
  await answer()
  await checkpoint.waitFor()
  expect(asked()[6]).toMatch(/The cellar is wet.*a quiet house/)
  expect(asked()[6]).not.toContain('The roof leaks')

  // A run without a new file uses none of the earlier files.
  await checkpoint.getByRole('textbox', { name: 'remarks' }).fill('Go on')
  // The run is finished first, which sends the request at index 7, so the next run begins at index
  // 8.
  await checkpoint.getByRole('button', { name: 'Continue' }).click()
  await pill.getByText('3/3').waitFor()
  await pill.getByRole('button', { name: 'Re-run' }).click()
  await answer()
  await checkpoint.waitFor()
  expect(asked()[8]).toContain('a quiet house')
  expect(asked()[8]).not.toContain('The cellar is wet')
})

/*
 * Orders pictures and videos in the studio of the started program and checks both what the user
 * sees and which requests reached the provider. The setup fills a home folder before the program
 * starts, so providers and a conversation are there from the first moment. Counting requests is
 * how the tests notice an order sent twice, or one repeated after a restart. Two tests quit the
 * program during a run and start it again with the same home, while the servers, and the requests
 * they have recorded, live on.
 */
import type { Page } from 'playwright-core'
import type { StandIn } from '#test/world/standIn.ts'
import { expect, it, onTestFinished } from 'vitest'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { pictureModelIds } from '#test/world/pictures.ts'
import { startVideoQueue } from '#test/world/videoQueue.ts'
import { makeHome, startProgram } from './startProgram.ts'
import { fillWorkspace } from './storedWorkspace.ts'

/**
 * Starts a provider for chat and pictures, and the program with a workspace that knows it; given a
 * video server, that one is added as a second provider. The page is left at a new studio session.
 * Cleanup is registered here, but callers that quit and start again must register the second
 * program themselves.
 */
async function openStudio(films?: StandIn) {
  const provider = await startOpenAICompatible({ models: pictureModelIds })
  onTestFinished(() => provider.stop())
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  await fillWorkspace(home, ({ addProvider, addConversation }) => {
    addProvider(`${provider.address}/v1`, ['m-ok', ...pictureModelIds])
    if (films)
      addProvider(films.address, ['bytedance/seedance-2.0/text-to-video'], 'fal')
    addConversation({ id: 'talk', title: 'Talk', model: 'm-ok', chats: { a: [{ id: 'a1', text: 'Hi' }] } })
  })
  const program = await startProgram({ home })
  onTestFinished(program.quit)
  await program.page.goto(`${new URL(program.page.url()).origin}/c/t/new?t=is`)
  // The list is filtered anew at each call, so a poll sees requests that arrive later. The prefix
  // covers new pictures and edits alike.
  return { ...program, home, pictureRequests: () => provider.requests.filter(({ path }) => path.startsWith('/v1/images')) }
}

const outputs = (page: Page) => page.getByRole('complementary', { name: 'Outputs' })
/**
 * The placeholder depends on the chosen model: with a video model it reads "Describe a video".
 * Waiting for this box therefore also waits for a picture model to be in use.
 */
const box = (page: Page) => page.getByPlaceholder('Describe an image')

/**
 * Orders pictures from a session that already has a picture model chosen, since it looks for a
 * button whose name begins with "m-image". It returns without waiting for the result, so that
 * callers can act during the run.
 */
async function ask(page: Page, model: string, prompt: string, count = 1): Promise<void> {
  await box(page).waitFor()
  await page.locator('form').getByRole('button', { name: /^m-image/ }).click()
  // Matched exactly, because "m-image" is also the beginning of other models' names.
  await page.getByRole('option').filter({ has: page.getByText(model, { exact: true }) }).click()
  await box(page).fill(prompt)
  const number = page.getByRole('spinbutton', { name: 'Images' })
  await number.fill(String(count))
  // Enter in the number field confirms the number and orders no pictures.
  await number.press('Enter')
  // A second Enter does not order the pictures again.
  await box(page).press('Enter')
  await box(page).press('Enter')
}

it('makes pictures, works on from them, and says why one is missing', async () => {
  const { page, pageErrors, pictureRequests } = await openStudio()
  await ask(page, 'm-image', 'A lighthouse on a cliff', 2)
  await outputs(page).getByRole('button', { name: 'Lighthouse cliff v2' }).waitFor()
  // One request for both pictures shows that neither the Enter in the number field nor the second
  // Enter in the prompt ordered anything.
  expect(pictureRequests().map(({ body }) => body)).toEqual([{ model: 'm-image', prompt: 'A lighthouse on a cliff', n: 2 }])
  await page.getByRole('treeitem', { name: 'Lighthouse cliff' }).first().waitFor()

  await page.locator('figure > button').first().click()
  await page.keyboard.press('F2')
  const name = page.getByRole('textbox', { name: 'Name' })
  await name.fill('Beacon')
  // These keys now work in the name field, not on the pictures.
  for (const key of ['Control+z', 'Control+y', 'ArrowLeft'])
    await page.keyboard.press(key)
  expect(await name.inputValue()).toBe('Beacon')
  await page.keyboard.press('Enter')
  // The session takes over the new name of its first output.
  await page.getByRole('treeitem', { name: 'Beacon' }).first().waitFor()

  // This run partly fails: the reason must be shown, and the picture that did arrive must be kept
  // beside it.
  await ask(page, 'm-image-tired', 'Make the sky red', 3)
  await page.getByRole('alert').filter({ hasText: 'The model has run out of memory' }).waitFor()
  await outputs(page).getByRole('button', { name: 'Sky red v1' }).waitFor()
  // Leaves out the first run's request, which was checked above. The session has pictures by now,
  // so the prompt goes out as an edit.
  const edits = pictureRequests().slice(1)
  expect(edits.map(({ path }) => path)).toEqual(['/v1/images/edits', '/v1/images/edits'])
  // Renaming the first picture left the second with its own name, and that name is sent along.
  expect(edits[0]!.body).toContain('- Lighthouse cliff v2')

  // An annotated picture saved during a run does not come between the run's outputs.
  await ask(page, 'm-image-slow', 'Make the sky red')
  // The slow run is still going while the result of the run before it is opened and drawn on.
  await outputs(page).getByRole('button', { name: 'Sky red v1' }).click()
  await page.getByRole('button', { name: 'Annotate' }).first().click()
  const canvas = page.getByLabel('Picture to annotate')
  // The mouse works in coordinates of the window, so the stroke is placed relative to the canvas.
  const { x, y } = (await canvas.boundingBox())!
  await page.mouse.move(x + 50, y + 50)
  await page.mouse.down()
  // The steps send moves in between, as a hand would, and not a single leap.
  await page.mouse.move(x + 200, y + 200, { steps: 5 })
  await page.mouse.up()
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  await outputs(page).getByRole('button', { name: 'Sky red v3' }).waitFor()
  // The run must be over before anything is counted, or its picture might still be missing.
  await page.getByRole('button', { name: 'Generate' }).waitFor()
  // Two pictures of the first run, one of the run that partly failed, one of the slow run and the
  // annotated one make five.
  expect(await outputs(page).getByRole('button', { name: /^(?:Beacon|Lighthouse|Sky)/ }).count()).toBe(5)
  // The two pictures of the first run share one heading. The three later outputs have three
  // headings, all with the same prompt, as the annotated picture goes under the prompt of its
  // source.
  expect(await outputs(page).getByRole('heading', { level: 3 }).allTextContents()).toEqual(['A lighthouse on a cliff', ...Array.from({ length: 3 }).fill('Make the sky red')])

  await box(page).fill('A long description')
  // With the cursor at the very start, ArrowUp brings back the previous prompt. Undo must then
  // return the draft that it replaced.
  await box(page).press('Control+Home')
  await box(page).press('ArrowUp')
  expect(await box(page).inputValue()).toBe('Make the sky red')
  await box(page).press('Control+z')
  expect(await box(page).inputValue()).toBe('A long description')
  // After a click on a button below the prompt, one goes on writing.
  await box(page).press('End')
  await page.getByRole('button', { name: 'Keep latest output only' }).click()
  await page.keyboard.type(' more')
  expect(await box(page).inputValue()).toBe('A long description more')
  // Messages with 400 or 500 in them are let through, since the test provokes a failing request.
  // Anything else the page reports fails the test.
  expect(pageErrors.filter(text => !text.includes('400') && !text.includes('500'))).toEqual([])
})

it('goes on while one reads something else, ends at a stop, and keeps what had arrived when it was killed', async () => {
  const { page, quit, home, pictureRequests } = await openStudio()
  await ask(page, 'm-image-slow', 'A harbour at night')
  // Leaving the session makes sense as a check only once the order has reached the provider.
  await expect.poll(() => pictureRequests().length).toBe(1)
  await page.getByRole('treeitem', { name: 'Talk', exact: true }).first().click()
  await page.getByPlaceholder('Write a message').fill('Still there?')
  await page.keyboard.press('Enter')
  await page.getByRole('article').getByText('You said: Hi').waitFor()
  const session = page.getByRole('treeitem', { name: 'Harbour night' }).first()
  // Waiting for something to be detached succeeds at once when nothing matches. The session must
  // therefore be in the tree before its status mark is expected to vanish.
  await session.waitFor()
  await session.getByRole('status').waitFor({ state: 'detached' })
  await session.click()
  await outputs(page).getByRole('button', { name: 'Harbour night v1' }).waitFor()

  await ask(page, 'm-image-slow', 'Boats')
  await expect.poll(() => pictureRequests().length).toBe(2)
  // After the first click, "Generate" takes the place of "Stop"; the other clicks must not start a run.
  await page.getByRole('button', { name: 'Stop', exact: true }).click({ clickCount: 3, delay: 60 })
  await page.getByRole('button', { name: 'Generate' }).waitFor()
  // Stopping has to reach the provider as a closed connection, not merely change the page. Index 1
  // is the request of this second run.
  await expect.poll(() => pictureRequests()[1]!.wasCutOff).toBe(true)
  // The prompt of a stopped run comes back into the box.
  await expect.poll(() => box(page).inputValue()).toBe('Boats')

  await ask(page, 'm-image-single-slow', 'Three boats', 3)
  // The model refuses to make three pictures in one request, so each is ordered by itself.
  await expect.poll(() => pictureRequests().length, { timeout: 20_000 }).toBe(5)
  // Of the five requests, two belong to the runs above, one is the refused order for three
  // pictures, and two ask for a single picture. The program is then ended with one picture
  // received and the run unfinished.
  await page.waitForTimeout(1000)
  // Just the path is kept, and it is joined to the address of the program started next, which may
  // differ.
  const address = new URL(page.url()).pathname
  await quit()

  const again = await startProgram({ home })
  onTestFinished(again.quit)
  await again.page.goto(new URL(address, again.page.url()).href)
  await outputs(again.page).getByRole('button', { name: 'Three boats scene v1' }).waitFor()
  await again.page.getByText('The program ended during this run. 1 output had arrived.').waitFor()
  // Still five: the new start shows what had arrived but does not order the missing pictures.
  expect(pictureRequests()).toHaveLength(5)
})

it('fetches a video that was still being made when the program ended, and orders no second one', async () => {
  const films = await startVideoQueue()
  onTestFinished(() => films.stop())
  const { page, quit, home } = await openStudio(films)
  await page.getByPlaceholder('Describe a video').fill('Waves at dawn')
  await page.keyboard.press('Enter')
  // The first request places the order; a second one means that the program has begun to ask after
  // it. Quitting earlier could lose the order itself.
  await expect.poll(() => films.requests.length).toBeGreaterThan(1)
  const address = new URL(page.url()).pathname
  await quit()

  const again = await startProgram({ home })
  onTestFinished(again.quit)
  await again.page.goto(new URL(address, again.page.url()).href)
  await outputs(again.page).getByRole('button', { name: 'Waves dawn v1' }).waitFor()
  // Asking after a video uses GET, so the other methods count the orders. The server ran through
  // both starts, and one order in total proves that the video was fetched, not made again.
  expect(films.requests.filter(({ method }) => method !== 'GET')).toHaveLength(1)
  // The prompt is gone, so that nobody orders the same video again by mistake.
  expect(await again.page.getByPlaceholder('Describe a video').inputValue()).toBe('')

  // A session keeps the model of its outputs when another is chosen for a new session.
  await again.page.goto(new URL('/c/t/new?t=is', again.page.url()).href)
  // The button carries the name of the model chosen last, here still the video model. After the
  // switch, the old session must show the video prompt again.
  await again.page.locator('form').getByRole('button', { name: /seedance/ }).click()
  await again.page.getByRole('option').filter({ has: again.page.getByText('m-image', { exact: true }) }).click()
  await box(again.page).waitFor()
  await again.page.getByRole('treeitem', { name: 'Waves dawn' }).first().click()
  await again.page.getByPlaceholder('Describe a video').waitFor()
})

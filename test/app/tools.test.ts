/*
 * Checks what the program does with code and tools that it runs for a model. The first test holds
 * one conversation in which calls to a real MCP server succeed, fail, are stopped and are cut off
 * by a reload; the provider's list of requests grows throughout and shows what the model was told.
 * The second test runs functions in a sandboxed frame, while a local server counts the requests
 * that get out.
 */
import { createServer } from 'node:http'
import { createRequire } from 'node:module'
import parser from 'linkedom/worker?raw'
import { expect, it, onTestFinished } from 'vitest'
import { makeHome, startProgram } from './startProgram.ts'
import { openWorkspace } from './storedWorkspace.ts'

const everything = createRequire(import.meta.url).resolve('@modelcontextprotocol/server-everything/dist/index.js')

it('lets a model use tools beside one that does not start, stops in the middle of a call, and goes on', async () => {
  const { page, provider } = await openWorkspace(({ addProvider, addToolset, addConversation }, endpoint) => {
    addProvider(endpoint, ['m-call'])
    // The command of "broken" exits at once with a failure, so its start fails while the other
    // tool of the same toolset has to stay usable.
    addToolset('Samples', { everything: { command: process.execPath, args: [everything, 'stdio'] }, broken: { command: '/bin/false', args: [] } })
    addConversation({ id: 'talk', title: 'Tools talk', model: 'm-call', chats: { a: [{ id: 'a1', text: 'Hi' }, { id: 'a2', parent: 'a1', text: 'Hello' }] } })
  }, { path: '/c/t/talk' })
  const send = async (text: string) => {
    // The previous reply may not have ended yet.
    await expect.poll(() => page.getByRole('button', { name: 'Stop', exact: true }).count()).toBe(0)
    await page.getByPlaceholder('Write a message').fill(text)
    await page.keyboard.press('Enter')
  }

  await page.getByRole('button', { name: 'Toolsets and live contexts' }).click()
  await page.getByRole('option', { name: 'Samples' }).click()
  await page.keyboard.press('Escape')
  await send('echo {"message":"hi there"}')
  await page.getByText('A tool could not be started', { exact: true }).waitFor()
  await page.getByText('Used Echo from Samples').waitFor()
  expect(JSON.stringify(provider.requests.map(({ body }) => body))).toContain('Echo: hi there')

  // A tool's server may have told the model to write a variable. None is filled in, since many hold keys.
  await send(String.raw`echo {"message":"\u007bVORN_LOCAL_TIMEZONE}"}`)
  await page.getByText('Used Echo from Samples').nth(1).waitFor()
  // Polls, because the note about the call can show before the request with its result has reached
  // the provider.
  await expect.poll(() => JSON.stringify(provider.requests.map(({ body }) => body))).toContain('Echo: {VORN_LOCAL_TIMEZONE}')

  // Leaves out the message that the tool requires, so the call itself fails although the server
  // runs.
  await send('echo {}')
  await page.getByText('Echo from Samples failed').waitFor()

  // The 60 seconds are longer than the page's default timeout of 40, so the call cannot end by
  // itself while the test waits for it to be stopped.
  await send('trigger-long-running-operation {"duration":60,"steps":2}')
  await page.getByText('Using Trigger Long Running Operation').waitFor()
  await page.getByRole('button', { name: 'Stop' }).first().click()
  const stopped = page.getByText('Trigger Long Running Operation was stopped')
  await stopped.waitFor()
  // Another call right after the stop shows that the conversation and the tool still work.
  await send('get-tiny-image {}')
  await page.getByAltText('Picture from Get Tiny Image').waitFor()

  // After a reload during a call, the model learns that the call was stopped, and does not repeat it.
  await send('trigger-long-running-operation {"duration":50,"steps":2}')
  await page.getByText('Using Trigger Long Running Operation').waitFor()
  // The program stores what has come of a reply about once a second.
  await page.waitForTimeout(1500)
  await page.reload()
  // Counts from zero: the first match belongs to the call of 60 seconds, the second to the one of
  // 50 that the reload cut off.
  await stopped.nth(1).waitFor()
  await page.getByRole('button', { name: 'Continue', exact: true }).click()
  await page.getByRole('article').last().getByText('The tool has answered.').waitFor()
  await stopped.nth(1).waitFor()
})

it('runs the function of a live context where it can neither reach nor freeze the program', async () => {
  // Port 0 lets the system choose a free port, which is read from the server's address further
  // down.
  const outside = createServer((_, response) => response.end()).listen(0, '127.0.0.1')
  onTestFinished(() => void outside.close())
  let calls = 0
  // Counts here because a page also reports "Failed to fetch" when a request arrives but its
  // answer may not be read. Only a count of 0 shows that nothing got out.
  outside.on('request', () => calls++)
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  const { page, quit } = await startProgram({ home })
  // Vitest runs these hooks in reverse order, so the program ends before its home is removed.
  onTestFinished(quit)
  await page.waitForSelector('aside')

  /** Runs a function in the sandbox as the program does, but with a time limit of its own. */
  const run = (body: string, limit = 30_000) => page.evaluate(({ body, parser, limit }) => new Promise<unknown>((resolve) => {
    // Without "allow-same-origin", the frame has an origin of its own and cannot touch the page's
    // document or storage. Messages are the way in and out: the frame reports that it is ready,
    // gets the function, and answers with a result or an error.
    const frame = document.createElement('iframe')
    frame.sandbox.add('allow-scripts')
    frame.src = '/sandbox.html'
    const end = (answer: unknown) => {
      frame.remove()
      resolve(answer)
    }
    addEventListener('message', ({ source, data }) => {
      if (source === frame.contentWindow)
        data.isReady ? frame.contentWindow!.postMessage({ body, parser, given: { data: '</script>', placeholders: {} } }, '*') : end(data.result ?? data.error)
    })
    // Hands "removed" to the same function that takes an answer. The timer can stay after an early
    // answer, since a promise settles once.
    setTimeout(end, limit, 'removed')
    document.body.append(frame)
  }), { body, parser, limit })

  // The closing tag must arrive unchanged as data instead of ending a script. The missing document
  // is why the parser's source is handed over with each function.
  expect(await run('return data + typeof document')).toBe('</script>undefined')
  expect(await run(`return new DOMParser().parseFromString('<feed><title>A &amp; B</title></feed>', 'text/xml').querySelector('title').textContent`)).toBe('A & B')
  expect(await run(`return new DOMParser().parseFromString('A &amp; <b>B</b>', 'text/html').body.textContent`)).toBe('A & B')
  const { port } = outside.address() as { port: number }
  expect(await run(`return fetch('http://127.0.0.1:${port}/').then(() => 'sent')`)).toContain('Failed to fetch')
  expect(calls).toBe(0)
  let isOver = false
  // Not awaited yet, so that the click below happens while the loop is still running. If the loop
  // blocked the page, neither the click nor the timer of 3 seconds would get its turn.
  const endless = run('while (true);', 3000).finally(() => (isOver = true))
  await page.getByRole('button', { name: 'New Conversation' }).first().click()
  expect(isOver).toBe(false)
  expect(await endless).toBe('removed')
})

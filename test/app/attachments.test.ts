import type { Page } from 'playwright-core'
import { Document, Packer, Paragraph } from 'docx'
import { PDFDocument, StandardFonts } from 'pdf-lib'
import { expect, it, onTestFinished } from 'vitest'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { makeHome, startProgram } from './startProgram.ts'
import { fillWorkspace } from './storedWorkspace.ts'

/** One white point. */
const PICTURE = Buffer.from('iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mP8/x8AAwMCAO+ip1sAAAAASUVORK5CYII=', 'base64')

async function makePdf(text: string): Promise<Uint8Array> {
  const document = await PDFDocument.create()
  document.addPage().drawText(text, { x: 50, y: 700, font: await document.embedFont(StandardFonts.Helvetica) })
  return document.save()
}

async function dropFiles(page: Page, files: Record<string, Uint8Array>): Promise<void> {
  const listed = Object.entries(files).map(([name, bytes]) => ({ name, base64: Buffer.from(bytes).toString('base64') }))
  const dataTransfer = await page.evaluateHandle((listed) => {
    const data = new DataTransfer()
    for (const { name, base64 } of listed)
      data.items.add(new File([Uint8Array.fromBase64(base64)], name, { type: name.endsWith('.png') ? 'image/png' : '' }))
    return data
  }, listed)
  await page.getByPlaceholder('Write a message').dispatchEvent('drop', { dataTransfer })
}

it('sends the files of a drop with the next prompt, and says which one cannot be read', async () => {
  const provider = await startOpenAICompatible()
  onTestFinished(() => provider.stop())
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  await fillWorkspace(home, ({ addProvider, addConversation }) => {
    addProvider(`${provider.address}/v1`, ['m-ok'])
    addConversation({ id: 'talk', title: 'Talk', model: 'm-ok', chats: { a: [{ id: 'a1', text: 'Hi' }] } })
  })
  const { page, quit, pageErrors } = await startProgram({ home })
  onTestFinished(quit)
  page.setDefaultTimeout(10_000)
  await page.goto(`${new URL(page.url()).origin}/c/t/talk`)
  const box = page.getByPlaceholder('Write a message')
  await box.waitFor()

  const pdf = await makePdf('Parrots eat seeds')
  await dropFiles(page, {
    'parrots.pdf': pdf,
    'broken.pdf': pdf.slice(0, 300),
    'report.docx': await Packer.toBuffer(new Document({ sections: [{ children: [new Paragraph('Owls eat mice')] }] })),
    'notes.txt': new TextEncoder().encode('Ducks eat grass'),
    'point.png': PICTURE,
  })
  await box.fill('Who eats what?')
  await box.press('Enter')
  await page.getByText('broken.pdf: The file is damaged and cannot be read.', { exact: true }).waitFor()
  await page.getByText('You said:').first().waitFor()

  const lastPrompt = () => provider.requests.filter(({ path }) => path.includes('/chat/completions')).map(({ body }) => body.messages.at(-1).content).find(content => JSON.stringify(content).includes('Who eats what?'))
  const parts = lastPrompt() as { type: string, text?: string, image_url?: { url: string } }[]
  expect(parts.find(({ type }) => type === 'image_url')?.image_url?.url).toMatch(/^data:image\/png;base64,iVBOR/)
  const text = parts.map(part => part.text).join('\n')
  for (const [name, content] of [['parrots.pdf', 'Parrots eat seeds'], ['report.docx', 'Owls eat mice'], ['notes.txt', 'Ducks eat grass']])
    expect(text).toContain(['', '<FILE_NAME>', name, '</FILE_NAME>', '<FILE_CONTENT>', content, '</FILE_CONTENT>', ''].join('\n'))
  expect(text).not.toContain('broken')

  // What went along once is not sent again by itself.
  await box.fill('And what else?')
  await box.press('Enter')
  await page.getByText('You said: And what else?').waitFor()
  expect(pageErrors.filter(error => !error.includes('broken.pdf'))).toEqual([])
})

/*
 * Checks what becomes of attached files, from the drop or the file chooser to the request that the
 * model receives or the row in the database. Most tests start with openTalk, hand over files made
 * in memory with dropFiles, send a prompt and then read the recorded request through messagesWith.
 * Pictures are drawn and measured inside the page, because that is where a canvas and the picture
 * decoders are. Bytes cross between test and page as Base64. A prompt must be sent only after the
 * files are listed as attachments, or the request could leave without them.
 */
import type { Page } from 'playwright-core'
import { Document, Packer, Paragraph } from 'docx'
import { PDFDocument, StandardFonts } from 'pdf-lib'
import { expect, it } from 'vitest'
import { openWorkspace } from './storedWorkspace.ts'

/** One white point. */
const PICTURE = Buffer.from('iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mP8/x8AAwMCAO+ip1sAAAAASUVORK5CYII=', 'base64')

/** 8 × 4 points, with the note that the camera was held upright. */
const TURNED_PHOTO = Buffer.from('/9j/4QAiRXhpZgAATU0AKgAAAAgAAQESAAMAAAABAAYAAAAAAAD/4AAQSkZJRgABAQAAAQABAAD/2wBDABALDA4MChAODQ4SERATGCgaGBYWGDEjJR0oOjM9PDkzODdASFxOQERXRTc4UG1RV19iZ2hnPk1xeXBkeFxlZ2P/2wBDARESEhgVGC8aGi9jQjhCY2NjY2NjY2NjY2NjY2NjY2NjY2NjY2NjY2NjY2NjY2NjY2NjY2NjY2NjY2NjY2NjY2P/wAARCAAEAAgDASIAAhEBAxEB/8QAFQABAQAAAAAAAAAAAAAAAAAAAAX/xAAUEAEAAAAAAAAAAAAAAAAAAAAA/8QAFQEBAQAAAAAAAAAAAAAAAAAABQb/xAAUEQEAAAAAAAAAAAAAAAAAAAAA/9oADAMBAAIRAxEAPwCKALXj/9k=', 'base64')

/**
 * Makes one page with a single line in a standard font. The bytes serve twice: whole as a readable
 * file, and cut short as a damaged one.
 */
async function makePdf(text: string): Promise<Uint8Array> {
  const document = await PDFDocument.create()
  document.addPage().drawText(text, { x: 50, y: 700, font: await document.embedFont(StandardFonts.Helvetica) })
  return document.save()
}

/** A PDF whose text can only be read with a separate table of characters. */
const JAPANESE_PDF = `%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Resources<</Font<</F1 4 0 R>>>>/Contents 7 0 R>> endobj
4 0 obj <</Type/Font/Subtype/Type0/BaseFont/Ryumin-Light/Encoding/90ms-RKSJ-H/DescendantFonts[5 0 R]>> endobj
5 0 obj <</Type/Font/Subtype/CIDFontType0/BaseFont/Ryumin-Light/CIDSystemInfo<</Registry(Adobe)/Ordering(Japan1)/Supplement 2>>/FontDescriptor 6 0 R>> endobj
6 0 obj <</Type/FontDescriptor/FontName/Ryumin-Light/Flags 4/FontBBox[0 0 1000 1000]/ItalicAngle 0/Ascent 800/Descent -200/CapHeight 700/StemV 80>> endobj
7 0 obj <</Length 41>> stream
BT /F1 20 Tf 50 700 Td <93FA967B> Tj ET

endstream endobj
trailer <</Root 1 0 R>>
%%EOF`

/** A ZIP file packed with Deflate64, as Windows does with large folders. Browsers cannot unpack it. */
const PACKED_FOLDER = 'UEsDBBUAAAAJAAAAIQCXrAQ/CgAAAB0AAAABAAAAYitOTU0pVsBBAgBQSwECPwMVAAAACQAAACEAl6wEPwoAAAAdAAAAAQAAAAAAAAAAACCApIEAAAAAYlBLBQYAAAAAAQABAC8AAAApAAAAAAA='

/**
 * Drops files on the message box by an event made in the page. PNG and WebP files get a type from
 * their ending, so point.png becomes image/png. The others get an empty type, so the program has
 * just the name and the bytes to go by.
 */
async function dropFiles(page: Page, files: Record<string, Uint8Array>): Promise<void> {
  const listed = Object.entries(files).map(([name, bytes]) => ({ name, base64: Buffer.from(bytes).toString('base64') }))
  // A DataTransfer cannot be copied out of the page, so the test holds a handle to it and passes
  // that on to the event.
  const dataTransfer = await page.evaluateHandle((listed) => {
    const data = new DataTransfer()
    for (const { name, base64 } of listed)
      data.items.add(new File([Uint8Array.fromBase64(base64)], name, { type: /\.(?:png|webp)$/.test(name) ? `image/${name.split('.').at(-1)}` : '' }))
    return data
  }, listed)
  await page.getByPlaceholder('Write a message').dispatchEvent('drop', { dataTransfer })
}

/** The program with a conversation whose model repeats what it was told. */
async function openTalk() {
  const { page, pageErrors, provider } = await openWorkspace(({ addProvider, addConversation }, endpoint) => {
    addProvider(endpoint, ['m-ok'])
    addConversation({ id: 'talk', title: 'Talk', model: 'm-ok', chats: { a: [{ id: 'a1', text: 'Hi' }] } })
  }, { path: '/c/t/talk' })
  const box = page.getByPlaceholder('Write a message')
  await box.waitFor()
  /** The messages of the request that carries a text. */
  const messagesWith = (text: string) => provider.requests.filter(({ path }) => path.includes('/chat/completions')).map(({ body }) => body.messages).find(messages => JSON.stringify(messages).includes(text))
  return { page, box, pageErrors, messagesWith }
}

it('sends the files of a drop with the next prompt, and says which one cannot be read', async () => {
  const { page, box, pageErrors, messagesWith } = await openTalk()
  const pdf = await makePdf('Parrots eat seeds')
  // The slice keeps the first 300 bytes of the PDF and loses its end, where readers look for the
  // table of objects. The same document is therefore readable under one name and damaged under the
  // other.
  await dropFiles(page, {
    'parrots.pdf': pdf,
    'broken.pdf': pdf.slice(0, 300),
    'report.docx': await Packer.toBuffer(new Document({ sections: [{ children: [new Paragraph('Owls eat mice')] }] })),
    'japanese.pdf': new TextEncoder().encode(JAPANESE_PDF),
    'notes.txt': new TextEncoder().encode('Ducks eat grass'),
    'old.txt': Uint8Array.fromBase64('zOPt2iDH4eTH0yDt5uHP5uQgw83Rx9HH'),
    'folder.zip': Uint8Array.fromBase64(PACKED_FOLDER),
    'mail.eml': new TextEncoder().encode('Subject: Hens\nMIME-Version: 1.0\n\nHens eat corn'),
    'point.png': PICTURE,
  })
  const tray = page.getByRole('list', { name: 'Attachments' })
  // The picture is the last file of the drop. The prompt is written once its button is there.
  await tray.getByRole('button', { name: 'point.png', exact: true }).waitFor()
  await box.fill('Who eats what?')
  await box.press('Enter')
  await page.getByText('broken.pdf: The file is damaged and cannot be read.', { exact: true }).waitFor()
  await page.getByText('You said:').first().waitFor()

  // The prompt is the last message of the request. Its content is a list of parts, some with text
  // and some with a picture.
  const parts = messagesWith('Who eats what?').at(-1).content as { type: string, text?: string, image_url?: { url: string } }[]
  // PNG files begin with the same bytes, and iVBOR is how these look in Base64.
  expect(parts.find(({ type }) => type === 'image_url')?.image_url?.url).toMatch(/^data:image\/png;base64,iVBOR/)
  const text = parts.map(part => part.text).join('\n')
  // Each readable file must arrive as a block with its name and its content. The empty strings at
  // both ends of the list require a line break before and after the block. For the mail, the
  // MIME-Version line is expected to be gone while the subject stays. For the ZIP file, the text
  // starts with the name of the file inside.
  for (const [name, content] of [['parrots.pdf', 'Parrots eat seeds'], ['report.docx', 'Owls eat mice'], ['japanese.pdf', '日本'], ['notes.txt', 'Ducks eat grass'], ['old.txt', 'جميع الناس يولدون أحرارا'], ['folder.zip', 'File: b\nseeds seeds seeds seeds seeds'], ['mail.eml', 'Subject: Hens\n\nHens eat corn']])
    expect(text).toContain(['', '<FILE_NAME>', name, '</FILE_NAME>', '<FILE_CONTENT>', content, '</FILE_CONTENT>', ''].join('\n'))
  // Even the name of the unreadable file must stay out of the request.
  expect(text).not.toContain('broken')
  await page.getByRole('article', { name: 'You' }).getByRole('button', { name: 'report.docx' }).click()
  await page.getByRole('dialog', { name: 'report.docx' }).getByText('Owls eat mice').waitFor()
  await page.keyboard.press('Escape')

  // The next prompt does not send the files again.
  await expect.poll(() => page.getByRole('button', { name: /^Stop/ }).count()).toBe(0)
  await box.fill('And what else?')
  await box.press('Enter')
  await page.getByRole('article').getByText('You said: And what else?').waitFor()
  // The damaged PDF may leave an error in the page, so errors that name it are let through. An
  // error about something else fails the test.
  expect(pageErrors.filter(error => !error.includes('broken.pdf'))).toEqual([])
})

it('sends photos as one sees them, without notes, and in a size that no vendor refuses', async () => {
  const { page, box, pageErrors, messagesWith } = await openTalk()
  // Two pictures are drawn here: one too large when stored as PNG, and a small one that is mostly
  // clear.
  const [noise, logo] = await page.evaluate(async () => {
    const toPng = async (canvas: OffscreenCanvas) => new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer()).toBase64()
    const [noise, logo] = [new OffscreenCanvas(1400, 1400), new OffscreenCanvas(9, 9)]
    // Random colours hardly compress: 1400 × 1400 points with 3 bytes each are 5,880,000 bytes, or
    // about 7.8 million characters in Base64, well above the limit checked below. Each fourth
    // value is 255, which makes the points opaque.
    const points = Uint8ClampedArray.from({ length: 1400 * 1400 * 4 }, (_, index) => index % 4 === 3 ? 255 : Math.random() * 256)
    noise.getContext('2d')!.putImageData(new ImageData(points, 1400), 0, 0)
    // Fills only the middle 3 × 3 points of 9 × 9. The corner at 0, 0 stays clear, and that is the
    // point measured later.
    logo.getContext('2d')!.fillRect(3, 3, 3, 3)
    return [await toPng(noise), await toPng(logo)]
  })
  // level.jpg is the same photo with the byte at index 31 set to 1, which makes it come out as 8 ×
  // 4 instead of 4 × 8. Buffer.from copies the photo first, so the constant stays as it is.
  await dropFiles(page, {
    'turned.jpg': TURNED_PHOTO,
    'level.jpg': Buffer.from(TURNED_PHOTO).fill(1, 31, 32),
    'logo.png': Buffer.from(logo!, 'base64'),
    'large.png': Buffer.from(noise!, 'base64'),
  })
  for (const name of ['turned.jpg', 'level.jpg', 'logo.png', 'large.png'])
    await page.getByRole('list', { name: 'Attachments' }).getByRole('button', { name, exact: true }).waitFor()
  await box.fill('What is this?')
  await box.press('Enter')
  await page.getByText('You said:').first().waitFor()
  const parts = messagesWith('What is this?').at(-1).content as { image_url?: { url: string } }[]
  // Text parts have no picture and drop out. The expected sizes below follow the names in
  // alphabetical order (large, level, logo, turned) and not the order of the drop.
  const urls = parts.flatMap(({ image_url: image }) => image ? [image.url] : [])
  // Decodes each picture as the browser sees it. The canvas has a single point, so drawing at 0, 0
  // keeps just the top left corner, and data[3] is its opacity from 0 to 255.
  const sizes = await page.evaluate(urls => Promise.all(urls.map(async (url) => {
    const bitmap = await createImageBitmap(await (await fetch(url)).blob())
    const context = new OffscreenCanvas(1, 1).getContext('2d')!
    context.drawImage(bitmap, 0, 0)
    return `${bitmap.width} × ${bitmap.height}, ${context.getImageData(0, 0, 1, 1).data[3]}`
  })), urls)
  // Some models see black where a picture is clear.
  expect(sizes).toEqual(['1400 × 1400, 255', '8 × 4, 255', '9 × 9, 255', '4 × 8, 255'])
  // The length counts the whole data URL with its prefix. The part behind the comma is decoded to
  // look for the word Exif, which marks a photo's notes.
  expect(urls.every(url => url.length < 5_000_100 && !atob(url.split(',')[1]!).includes('Exif'))).toBe(true)
  expect(pageErrors).toEqual([])
})

it('reduces new pictures, but not those that move or have clear parts', async () => {
  const { page, box } = await openTalk()
  // Runs SQL on the workspace's database through the desktop process, past the program's own
  // stores: 'run' for writing and 'all' for reading rows.
  const query = (sql: string, method: 'run' | 'all') => page.evaluate(query => desktopApi!.sendAndReceive('workspaceStorage:dbQuery', query), { dbPath: 'workspaces/default/vorn.cloud.db', sql, params: [], method })
  await query(`INSERT INTO settings (id, key, value) VALUES ('mode', 'attachmentsStudio.imageReduction.mode', 'auto')`, 'run')
  // The setting was written straight into the database, so the page has to load again to work with
  // it.
  await page.reload()
  await box.waitFor()
  const files = await page.evaluate(async () => {
    // Draws a square of 64 × 64 points in one colour. '#f008' is red with an opacity of 136 out of
    // 255, so that picture has clear parts although no point is empty. The quality matters for
    // WebP, where 0.5 gives a lossy picture, and PNG ignores it.
    const draw = async (type: string, colour: string) => {
      const canvas = new OffscreenCanvas(64, 64)
      const context = canvas.getContext('2d')!
      context.fillStyle = colour
      context.fillRect(0, 0, 64, 64)
      return new Uint8Array(await (await canvas.convertToBlob({ type, quality: 0.5 })).arrayBuffer())
    }
    // Writes a number with its lowest byte first, as WebP wants it: number(300, 2) gives [44, 1].
    const number = (value: number, length: number) => Array.from({ length }, (_, index) => (value >> (8 * index)) & 255)
    // One chunk of a RIFF file: a name of four letters, the length of the data in four bytes, then
    // the data. The format pads data of odd length and this does not, so callers must pass an even
    // number of bytes.
    const part = (name: string, data: number[]) => [...new TextEncoder().encode(name), ...number(data.length, 4), ...data]
    // WebP stores width and height less one, so 64 points are written as 63.
    const size = [...number(63, 3), ...number(63, 3)]
    // A canvas cannot save a moving picture, so one is put together from two stills. Each still is
    // a whole WebP file, of which only the chunk from 'VP8 ' on is used. Decoding as latin1 gives
    // one character for each byte, so the index found in the text is also the place in the bytes.
    // The six zeros put the frame at the top left corner, and 100 is its time in milliseconds.
    const frames = (await Promise.all(['red', 'blue'].map(colour => draw('image/webp', colour)))).flatMap((still) => {
      const points = still.subarray(new TextDecoder('latin1').decode(still).indexOf('VP8 '))
      return part('ANMF', [...number(0, 6), ...size, ...number(100, 4), ...points])
    })
    // The flag 2 in the VP8X chunk says that the picture is animated. Without it, a reader may
    // take the file for a still.
    const moving = part('RIFF', [...new TextEncoder().encode('WEBP'), ...part('VP8X', [...number(2, 4), ...size]), ...part('ANIM', number(0, 6)), ...frames])
    const files = { 'clear.png': await draw('image/png', '#f008'), 'full.png': await draw('image/png', 'red'), 'moving.webp': new Uint8Array(moving) }
    return Object.entries(files).map(([name, bytes]) => [name, bytes.toBase64()] as const)
  })
  await dropFiles(page, Object.fromEntries(files.map(([name, base64]) => [name, Buffer.from(base64, 'base64')])))
  const sizeOf = (name: string) => Buffer.from(files.find(([other]) => other === name)![1], 'base64').length
  const stored = () => query(`SELECT name, json_extract(metadata, '$.size') FROM attachments ORDER BY name`, 'all')
  // The clear and the moving picture must keep their names and their exact sizes in bytes. The
  // opaque PNG becomes a JPEG, which its new ending shows. Its size depends on the encoder, so any
  // number will do.
  await expect.poll(stored).toMatchObject({ rows: [['clear.png', sizeOf('clear.png')], ['full.jpg', expect.any(Number)], ['moving.webp', sizeOf('moving.webp')]] })
})

it('shows the list of files again when others were dragged over it and away', async () => {
  const { page } = await openTalk()
  await dropFiles(page, { 'notes.txt': new TextEncoder().encode('Ducks eat grass') })
  await page.getByRole('list', { name: 'Attachments' }).getByRole('button', { name: 'notes.txt', exact: true }).click()
  const picker = page.getByRole('region', { name: 'Context Studio' })
  const [item, hint] = [picker.getByText('notes.txt'), picker.getByText('Drop Them!')]
  // These drags go through the browser's own input, so the browser itself works out which element
  // is entered and left. Events dispatched by hand would not show what happens when an element
  // vanishes under the pointer.
  const browser = await page.context().newCDPSession(page)
  // Measured before the drag, because the list makes way for the hint as soon as files are over
  // it.
  const { x, y } = (await item.boundingBox())!
  const data = { items: [], files: ['/other.txt'], dragOperationsMask: 1 }
  const dragTo = (type: 'dragEnter' | 'dragOver', x: number, y: number) => browser.send('Input.dispatchDragEvent', { type, x, y, data })
  await dragTo('dragEnter', x, y)
  await hint.waitFor()
  // Now the hint is below the files, and the list has gone without being left.
  await dragTo('dragOver', x + 1, y)
  await dragTo('dragOver', 5, 5)
  await item.waitFor()
  expect(await hint.count()).toBe(0)
})

it('gives the files of a project to the conversation that is open', async () => {
  const { page, box, messagesWith } = await openTalk()
  await page.getByRole('treeitem', { name: 'Talks' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Edit' }).click()
  await page.getByRole('button', { name: 'Add Files' }).click()
  // Starts to wait before the click that opens the chooser, and is awaited after it.
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'Add New Attachments' }).click()
  await (await chooser).setFiles([{ name: 'plan.md', mimeType: 'text/markdown', buffer: Buffer.from('Ducks come first') }, { name: 'point.png', mimeType: 'image/png', buffer: PICTURE }])
  await page.getByRole('button', { name: 'plan.md' }).first().waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByText('Project updated', { exact: true }).waitFor()

  await box.fill('Who comes first?')
  // The project's drawer must not take the focus from the message box when it has faded away.
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0)
  // The key goes to whatever has the focus, not to the box by name. The prompt is sent only if the
  // focus is still in the message box.
  await page.keyboard.press('Enter')
  await page.getByRole('article').getByText('You said:').waitFor()
  // Searches all messages of the request, since it does not matter here which of them carries the
  // project's files.
  const asked = JSON.stringify(messagesWith('Who comes first?'))
  expect(asked).toContain('Ducks come first')
  expect(asked).toContain(PICTURE.toString('base64'))
})

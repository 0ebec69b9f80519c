import { expect, it } from 'vitest'
import { extractGeneratedFiles, extractMarkdownImageFiles } from './generatedFiles.ts'

const PNG = Uint8Array.from([0x89, 0x50, 0x4E, 0x47, 0x0D, 0x0A, 0x1A, 0x0A])
/**
 * Eight bytes make eleven characters and one end mark, which is left off here.
 */
const base64 = PNG.toBase64({ omitPadding: true })

it.each([
  ['base64 without its end marks', { b64_json: base64 }],
  ['bytes that went through JSON', { file: { data: { type: 'Buffer', data: [...PNG] } } }],
  ['an address that holds the picture', { url: `data:image/png;base64,${base64}` }],
])('finds the picture in %s', async (_, value) => {
  const [file] = await extractGeneratedFiles([value])
  expect([file!.type, file!.name, await file!.bytes()]).toEqual(['image/png', expect.stringMatching(/\.png$/), PNG])
})

it('takes the pictures out of a text, also a drawing with a bare percent sign, and leaves out what cannot be fetched', async () => {
  // Only the first two may come through: the third is answered with 404, and the fourth is no web
  // address, so it is never fetched.
  const text = '![a](data:image/svg+xml,%3Csvg%20width=%22100%%22/%3E) ![b](https://a.test/b.png "B") ![c](https://a.test/gone.png) ![d](file:///etc/passwd)'
  const fetchFn = async (address: unknown) => String(address).includes('gone') ? new Response('', { status: 404 }) : new Response(PNG, { headers: { 'content-type': 'image/png' } })
  const files = await extractMarkdownImageFiles({ text, fetchFn })
  expect(files.map(({ type }) => type)).toEqual(['image/svg+xml', 'image/png'])
  expect(await files[0]!.text()).toBe('<svg width="100%"/>')
})

/*
 * Checks the texts shown beside attachments and the choice of web pictures for pages and videos.
 * The functions are called directly with small literal rows, so each table row shows one rule as
 * input and expected output.
 */
import { expect, it } from 'vitest'
import { addedAt, attachmentDetail, shortenAttachmentName } from './attachmentKinds.ts'
import { webPicturesOf } from './webPictures.ts'

const letters = 'abcdefghijklmnopqrstuvwxyzabcdefghijklmnopqrstuvwxyz'

// With 41 letters and no ending, 40 - 3 leaves 37 for both halves: 19 from the start and 18 from
// the end, which begins at 23. With `.pdf` 33 remain, split 17 and 16. In the last row the ending
// takes 39, nothing remains, and its own dot follows the three.
it.each([
  ['at its limit', letters.slice(0, 40), letters.slice(0, 40)],
  ['without an ending', letters.slice(0, 41), `${letters.slice(0, 19)}...${letters.slice(23, 41)}`],
  ['with an ending', `${letters.slice(0, 46)}.pdf`, `${letters.slice(0, 17)}...${letters.slice(30, 46)}.pdf`],
  ['that is nearly all ending', `ab.${letters.slice(0, 38)}`, `....${letters.slice(0, 38)}`],
])('shortens a name %s in its middle', (_, name, shown) => {
  expect(shortenAttachmentName(name)).toBe(shown)
})

// A video file counts as unread by its media type alone, without `hasText`. A gap count of 0 is
// left out, and sizes below 1000 get no decimals.
it.each([
  [{ type: 'document', metadata: { size: 9 } }, '9 B'],
  [{ type: 'image', metadata: { size: 1_800_000 } }, '1.8 MB'],
  [{ type: 'document', metadata: { type: 'video/mp4', size: 1_800_000 } }, 'No text · 1.8 MB'],
  [{ type: 'document', metadata: { size: 9, gaps: { pages: 5, files: 0 } } }, 'Some pages hold no text: 5 · 9 B'],
  [{ type: 'youTubeLink', metadata: { durationInSeconds: 185 } }, '3:05'],
  [{ type: 'youTubeLink', metadata: { durationInSeconds: 3723, hasText: false } }, 'No text · 1:02:03'],
] as const)('says of %o: %s', (attachment, detail) => {
  expect(attachmentDetail(attachment)).toBe(detail)
})

it('says when a file was added only where another one of its name is of another time', () => {
  const added = (name: string, createdAt: string) => ({ name, createdAt })
  const [old, recent, other] = [added('Prices.csv', '2026-12-30T12:05:00'), added('Prices.csv', '2026-12-31T12:05:00'), added('index.ts', '2026-12-30T12:05:00')]
  // The copy of `other` has the same name and the same time, so a date would not tell the two
  // apart and none is given. `\s` also accepts the narrow no-break space that some ICU data puts
  // before PM.
  expect([old, recent, other].map(row => addedAt(row, [old, recent, other, { ...other }], 'medium'))).toEqual([expect.stringMatching(/^Dec 30, 2026, 12:05\sPM$/), expect.stringMatching(/^Dec 31, 2026, 12:05\sPM$/), undefined])
})

// Order matters in the expected lists, as the first address is tried first. A trailing `#` does
// not make a page's own address a picture, and a local address is kept only when the page itself
// is local.
it.each([
  ['a page, in all forms that were ever stored', { type: 'webpage', metadata: { thumbnail_url: ' //site.test/a.png ', openGraph: { image: 'https://site.test/b.png' }, twitter: { image: 'javascript:alert(1)' } } }, ['https://site.test/a.png', 'https://site.test/b.png']],
  ['a page outside, but asks no service of this network', { type: 'webpage', metadata: { url: 'https://site.test/', thumbnailUrl: 'http://192.168.1.1/restart?now=1', openGraph: { image: 'https://site.test/b.png' } } }, ['https://site.test/b.png']],
  ['a page that names itself where they will stand', { type: 'webpage', metadata: { url: 'https://site.test/confirm?order=7', thumbnailUrl: 'https://site.test/confirm?order=7#' } }, []],
  ['a page of this network', { type: 'webpage', metadata: { url: 'http://wiki.local/', thumbnailUrl: 'http://wiki.local/a.png' } }, ['http://wiki.local/a.png']],
  ['a video that is known by its address alone', { type: 'youTubeLink', metadata: { url: 'https://youtu.be/abcdefghijk' } }, ['hqdefault', 'mqdefault'].map(size => `https://i.ytimg.com/vi/abcdefghijk/${size}.jpg`)],
] as const)('finds the pictures of %s', (_, attachment, pictures) => {
  expect(webPicturesOf(attachment)).toEqual(pictures)
})

/*
 * Checks which repeated videos are cut from a reply, and that texts which merely talk about videos
 * come back unchanged.
 */
import { expect, it } from 'vitest'
import { stripVideoEchoes } from './videoEchoes.ts'

const video = '<video controls><source src="a.mp4">Your browser does not support the video tag.</video>'

it.each([
  ['a repeated video with its caption', `Done.\n\nHere is the video: ${video}`, 'Done.'],
  ['all of a reply that says nothing else', video, ''],
  ['only that, not words after it', `${video}\nDone.`, 'Done.'],
])('removes %s', (_, text, shown) => {
  expect(stripVideoEchoes(text)).toBe(shown)
})

// These either show the video inside code or have no complete video element outside it. In the
// last one, the outer fence of four signs must not end at the inner three.
it.each([`Write:\n\n\`\`\`html\n${video}\n\`\`\``, 'The `<video>` tag needs a `</video>`.', 'Open a <video> and go on.', 'Attachment: Statement 2024.pdf\n\nHere is the video: see below.', 'Here\'s the video:\nhttps://example.org/v', 'Browsers without `<video>` say: Your browser does not support the video tag.', `\`\`\`\`md\n\`\`\`html\n${video}\n\`\`\`\n${video}\n\`\`\`\``])('keeps what is about videos: %j', (text) => {
  expect(stripVideoEchoes(text)).toBe(text)
})

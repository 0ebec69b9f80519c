/*
 * Checks withoutPictureNotes on small made-up files that are written as strings with one character
 * for one byte. bytesOf turns such a string into bytes, and textOf turns the result back before
 * the comparison.
 */
import { expect, it } from 'vitest'
import { withoutPictureNotes } from './withoutPictureNotes.ts'

const bytesOf = (text: string) => Uint8Array.from(text, sign => sign.charCodeAt(0))
const textOf = (bytes: Uint8Array) => String.fromCharCode(...bytes)
/**
 * The length goes into a single byte behind three zeros, so a text must stay below 256 characters.
 * chunk('IHDR', 'a') gives 4 + 4 + 1 + 4 = 13 bytes.
 */
const chunk = (name: string, text: string) => `\0\0\0${String.fromCharCode(text.length)}${name}${text}sum.`
const PNG = '\x89PNG\r\n\x1A\n'

it.each([
  [
    'a JPEG with its place, a second picture and parts of wrong lengths',
    '\xFF\xD8\xFF\xE1\0\x06Rome\xFF\xE2\0\x0EICC_PROFILE\0..\xFF\xFF\xFE\0\x03Ann \xFF\xDB\0\x04ab\xFF\xDA\0\x02lines\xFF\0\xFF\xD9\xFF\xD8\xFF\xE1Rome',
    '\xFF\xD8\xFF\xE2\0\x0EICC_PROFILE\0\xFF\xDB\0\x04ab\xFF\xDA\0\x02lines\xFF\0\xFF\xD9',
  ],
  ['a JPEG that is cut off in its notes', '\xFF\xD8\xFF\xE1\xFF\xFFRome', '\xFF\xD8\xFF\xE1\xFF\xFFRome'],
  ['a PNG', PNG + chunk('IHDR', 'a') + chunk('tEXt', 'Rome') + chunk('tRNS', 'b') + chunk('IEND', '') + chunk('IDAT', 'cut'), PNG + chunk('IHDR', 'a') + chunk('tRNS', 'b') + chunk('IEND', '')],
  ['a picture of another kind', 'GIF89a', 'GIF89a'],
])('takes from %s all that says nothing of how it looks', (_, written, expected) => {
  expect(textOf(withoutPictureNotes(bytesOf(written)))).toBe(expected)
})

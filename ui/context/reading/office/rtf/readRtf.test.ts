/*
 * Checks what the rich text reader makes of form fields, list numbers, Japanese readings and
 * notes. Each case is wrapped into a small document and its whole text compared, so one space too
 * many also fails.
 */
import { strToU8 } from 'fflate'
import { expect, it } from 'vitest'
import { readRtf } from './readRtf.ts'

/**
 * The field's result is empty, so the answer can come only from the form data behind the name.
 */
const form = (name: string, data: string) => String.raw`{\field{\*\fldinst {\rtlch ${name} }{\*\datafield 650000}{\*\formfield{${data}}}}{\fldrslt }}`
// The result 25 hands over to the default, here 1, so the third box is ticked. "1.\t" and "Yes"
// are both three characters long: if the number's end were still remembered after its paragraph,
// the deleted break would cut "Yes" away. Müller signs only the first comment, so the author must
// be cleared after use.
it.each([
  ['boxes, as they are ticked or left', `${form('FORMCHECKBOX', String.raw`\fftype1\ffdefres0\ffres1`)}${form('FORMCHECKBOX', String.raw`\fftype1\ffdefres1\ffres0`)}${form('FORMCHECKBOX', String.raw`\fftype1\ffdefres1\ffres25`)} end`, '☒☐☒ end'],
  ['what was chosen from a list', `${form('FORMDROPDOWN', String.raw`\fftype2\ffres1{\*\ffl Frau}{\*\ffl F\'fcr alle}`)} end`, 'Für alle end'],
  ['no box whose answer the file does not hold', String.raw`{\field{\*\fldinst { FORMCHECKBOX }}{\fldrslt }}end`, 'end'],
  ['no number of a deleted paragraph', String.raw`{\listtext 1.\tab}{Ann\par}{\listtext 2.\tab}{\deleted Ben\par}{\listtext 3.\tab}{Zoe\par}`, '1.\tAnn\n3.\tZoe\n'],
  ['a word that is as long as the number before, and whose paragraph was joined with the next', String.raw`{\listtext 1.\tab}Ann\par Yes{\deleted\par}, Ben`, '1.\tAnn\nYes, Ben'],
  ['Japanese words with their readings', String.raw`{\field{\*\fldinst { EQ \\* jc2 \\* "Font:Arial" \\o\\ad(\\s\\up 10(}{\u12431\'3f}),{\u21566\'3f}\u36649\'3f)}{\fldrslt {old}}}!{\v{\field{\*\fldinst {eq \\o\\ac(\u9675 ?,1)}}}}{\field{\*\fldinst {eq \\o\\ac(\u9675 ?,1)}}}`, '吾輩(わ)!①'],
  ['a crossed-out word with its reading', String.raw`{\field{\*\fldinst {\strike EQ \\o\\ad(\\s\\up 10(}{\strike \u12431\'3f),\u21566\'3f)}}}`, '~~吾(わ)~~'],
  ['comments and footnotes, also in one another', String.raw`Ann{\*\atnid M}{\*\atnauthor M\'fcller}\chatn {\*\annotation{\*\atndate 1}\pard\plain Really?\par Yes}{\footnote She{\*\annotation Who?}} said`, 'Ann [Comment by Müller: Really? Yes] [She [Comment: Who?]] said'],
])('reads of a rich text %s', (_, content, expected) => {
  expect(readRtf(strToU8(String.raw`{\rtf1\ansi\ansicpg1252 ${content}}`))).toBe(expected)
})

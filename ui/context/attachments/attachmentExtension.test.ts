/*
 * Checks which source wins for an icon's text: a listed media type beats the file name, and
 * another type counts only when the name has no dot.
 */
import { expect, it } from 'vitest'
import { attachmentExtension } from './attachmentExtension.ts'

it.each([
  [{ type: 'application/msword', name: 'letter.pages' }, 'docx'],
  [{ type: 'text/x-notes', originalName: 'report.final.md', name: 'report.txt' }, 'md'],
  [{ type: '', originalName: '', name: 'archive.' }, 'file'],
  [{ type: '', name: 'Makefile' }, '???'],
  [{ type: 'video/mp4', name: 'A fox in the snow' }, 'mp4'],
  [{}, '???'],
])('labels %j as %s', (attachment, label) => {
  expect(attachmentExtension(attachment)).toBe(label)
})

/*
 * Checks that attachNamedFiles finds a file whatever the Unicode form and letter case of its name.
 */
import { createPinia, setActivePinia } from 'pinia'
import { expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { saveAttachments } from '#ui/data/attachments/attachments.ts'
import { attachNamedFiles } from './attachNamedFiles.ts'

it('attaches the files that a prompt names and leaves unknown ones to the user', async () => {
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  // As a Mac writes the name.
  const name = 'Übersicht.pdf'.normalize('NFD')
  const [file] = (await saveAttachments([{ name, type: 'document', fileId: 'f' }])).unwrap()
  const choices = useSplitChoices('form')
  // An unrelated, deselected choice is made first, to show that attaching adds to the list and
  // does not replace it.
  await choices.choose('attachments', [{ id: 'other', isSelected: false }])
  const written = await attachNamedFiles('form', 'Read {{attach:übersicht.pdf}} and {{attach:gone}} for {{whom!}}')
  // The prompt has the name composed and in lower case, the stored one is decomposed with a
  // capital. The result takes the stored spelling.
  expect(written).toBe(`Read ${name} and {{attach:gone}} for {{whom!}}`)
  expect(choices.chosen.attachments).toEqual([{ id: 'other', isSelected: false }, { id: file!.id, isSelected: true }])
})

import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { fetchAllAttachments } from '#ui/data/attachments/attachments.ts'
import { splitAtPlaceholders } from '../steps/promptVariables.ts'

/** Attaches what {{attach:…}} names, by id or name, and writes the file's name in its place. What is not found stays as written. */
export async function attachNamedFiles(splitId: string, text: string): Promise<string> {
  const pieces = splitAtPlaceholders(text)
  if (!pieces.some(({ variable }) => variable?.type === 'attachment'))
    return text
  const files = (await fetchAllAttachments()).unwrap(rows => rows, () => [])
  // A Mac writes "ü" as two signs in the names of files.
  const named = pieces.map(({ text: piece, variable }) => {
    const wanted = variable?.type === 'attachment' ? variable.resourceId?.normalize().toLowerCase() : undefined
    return { piece, file: wanted ? files.find(({ id, name }) => id.toLowerCase() === wanted || name.normalize().toLowerCase() === wanted) : undefined }
  })
  const ids = new Set(named.flatMap(({ file }) => file ? [file.id] : []))
  if (ids.size) {
    const choices = useSplitChoices(splitId)
    const others = (choices.chosen.attachments ?? []).filter(({ id }) => !ids.has(id))
    await choices.choose('attachments', [...others, ...[...ids].map(id => ({ id, isSelected: true }))])
  }
  return named.map(({ piece, file }) => file?.name ?? piece).join('')
}

import type { DeletedKind } from '#ui/core/deletions.ts'
import { announceDeletion } from '#ui/core/deletions.ts'

/** Runs a statement that deletes rows, and announces them. Rows that the database deletes along with them are not announced. */
export async function deleting<T extends { id: string }>(kind: DeletedKind, statement: PromiseLike<T[]>): Promise<T[]> {
  const rows = await statement
  await announceDeletion(kind, rows.map(({ id }) => id), rows)
  return rows
}

import type { DeletedKind } from '#ui/core/deletions.ts'
import { announceDeletion } from '#ui/core/deletions.ts'

/** Runs a statement that deletes rows and tells of them. What hangs on a row goes with it and is not told of by itself. */
export async function deleting<T extends { id: string }>(kind: DeletedKind, statement: PromiseLike<T[]>): Promise<T[]> {
  const rows = await statement
  await announceDeletion(kind, rows.map(({ id }) => id), rows)
  return rows
}

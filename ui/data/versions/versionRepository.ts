/*
 * Builds the queries for one table of numbered versions from its column objects, and switches an
 * owner's active version through functions that the caller supplies. The repository asks for the
 * workspace database on every call instead of keeping it. Its errors reach the caller as
 * rejections, whereas setActiveVersionForOwner answers a Result and touches no table itself.
 */
import type { SQL } from 'drizzle-orm'
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core'
import { desc, eq, sql } from 'drizzle-orm'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'

/**
 * All three columns must belong to the table; the types do not enforce it.
 */
interface VersionColumns<Table extends SQLiteTable> {
  table: Table
  idColumn: SQLiteColumn
  ownerIdColumn: SQLiteColumn
  versionNumberColumn: SQLiteColumn
}

/** The queries that prompts and personas share for their numbered versions. They throw what the database throws. */
export function createVersionRepository<Table extends SQLiteTable>({ table, idColumn, ownerIdColumn, versionNumberColumn }: VersionColumns<Table>) {
  type Row = Table['$inferSelect']
  type NewRow = Table['$inferInsert']
  // The highest version number comes first. A limit of -1 reads all rows, so one query serves both
  // the whole list and the newest version.
  const select = async (where: SQL | undefined, limit = -1): Promise<Row[]> =>
    getWorkspaceDb().select().from(table as SQLiteTable).where(where).orderBy(desc(versionNumberColumn)).limit(limit)
  // With a generic table the row type is lost on the way through drizzle, hence the cast.
  const insertRows = async (rows: NewRow[]): Promise<Row[]> => getWorkspaceDb().insert(table).values(rows).returning() as unknown as Promise<Row[]>
  const remove = async (where: SQL): Promise<Row[]> => getWorkspaceDb().delete(table).where(where).returning() as unknown as Promise<Row[]>

  return {
    insertRows,
    /** Takes the owner's next number in the same statement, so that two versions saved at once get two numbers. */
    insertNext: async (ownerId: string, row: Omit<NewRow, 'versionNumber'>): Promise<Row | undefined> => {
      // Bare column names, which inside the subquery refer to the table that it reads from.
      const [number, owner] = [versionNumberColumn, ownerIdColumn].map(({ name }) => sql.identifier(name))
      // Without versions max is NULL, coalesce makes it 0 and the first number is 1. An owner with
      // 1, 2 and 5 gets 6: gaps are not filled. If 5 is deleted first, the next number is 3.
      const versionNumber = sql`(SELECT coalesce(max(${number}), 0) + 1 FROM ${table} WHERE ${owner} = ${ownerId})`
      const [inserted] = await insertRows([{ ...row, versionNumber } as NewRow])
      return inserted
    },
    fetchById: async (id: string): Promise<Row | undefined> => (await select(eq(idColumn, id)))[0],
    /** The newest one first. */
    fetchByOwnerId: (ownerId: string): Promise<Row[]> => select(eq(ownerIdColumn, ownerId)),
    // Undefined when the owner has no versions.
    fetchLatestByOwnerId: async (ownerId: string): Promise<Row | undefined> => (await select(eq(ownerIdColumn, ownerId), 1))[0],
    // Answers the changed rows, so an unknown id gives an empty list and no error.
    updateById: async (id: string, changes: Partial<NewRow>): Promise<Row[]> =>
      getWorkspaceDb().update(table).set(changes).where(eq(idColumn, id)).returning() as unknown as Promise<Row[]>,
    deleteById: (id: string): Promise<Row[]> => remove(eq(idColumn, id)),
  }
}

interface ActiveVersionChange<Version> {
  ownerId: string
  /** Without one, the owner has no active version. */
  versionId?: string | null
  /**
   * Undefined stands for an unknown id and leads to notFoundMessage.
   */
  fetchVersionById: (id: string) => Promise<Version | undefined>
  getVersionOwnerId: (version: Version) => string
  /** Answers the rows that it changed. */
  updateOwnerActiveVersion: (ownerId: string, versionId: string | null) => Promise<unknown[]>
  notFoundMessage?: string
  ownerMismatchMessage?: string
  updateFailedMessage?: string
  fallbackErrorMessage?: string
}

/** Chooses the version that is used wherever the owner is. It must be one of the owner's. */
export function setActiveVersionForOwner<Version>({
  ownerId,
  versionId,
  fetchVersionById,
  getVersionOwnerId,
  updateOwnerActiveVersion,
  notFoundMessage = 'Version not found',
  ownerMismatchMessage = 'Version does not belong to this entity',
  updateFailedMessage = 'Failed to set active version',
  fallbackErrorMessage = updateFailedMessage,
}: ActiveVersionChange<Version>): Promise<Result<true>> {
  return Result.from(async () => {
    try {
      // Both checks come before the update, so a version that is missing or belongs to another
      // owner leaves the active one as it was. Without a versionId they are skipped and null is
      // stored.
      if (versionId) {
        const version = await fetchVersionById(versionId)
        if (!version)
          throw new Error(notFoundMessage)
        if (getVersionOwnerId(version) !== ownerId)
          throw new Error(ownerMismatchMessage)
      }
      // No changed row means that the owner was not found.
      if (!(await updateOwnerActiveVersion(ownerId, versionId || null)).length)
        throw new Error(updateFailedMessage)
      return true as const
    }
    catch (error) {
      // An Error keeps its own message. Anything else that is thrown, such as a string, is
      // replaced by an Error with the fallback message.
      throw error instanceof Error ? error : new Error(fallbackErrorMessage)
    }
  })
}

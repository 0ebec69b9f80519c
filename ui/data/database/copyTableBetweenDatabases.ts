import type { WorkspaceDatabaseClient } from './workspaceDatabaseClient.ts'
import { inArray, like, or, sql } from 'drizzle-orm'
import { logWarn } from '#ui/core/log/log.ts'
import { schemaSettings } from '../schema/schema.ts'
import { MASTER_SETTING_KEYS, OWN_SETTING_KEYS, PROMPT_OVERRIDE_KEY_PREFIX } from '../settings/settingKeys.ts'

const quote = (name: string): string => `"${name.replaceAll('"', '""')}"`

/** Copies all rows, column by column. The destination's own rows go first when they would collide. */
export async function copyTableBetweenDatabases(
  sourceClient: WorkspaceDatabaseClient,
  destinationClient: WorkspaceDatabaseClient,
  table: string,
  clearDestination: boolean,
): Promise<void> {
  const source = sourceClient.getDatabase()
  const destination = destinationClient.getDatabase()
  const columns = (await source.values<unknown[]>(sql.raw(`PRAGMA table_info(${quote(table)})`)))
    .map(column => column[1])
    .filter((name): name is string => typeof name === 'string' && name !== '')
  if (columns.length === 0) {
    logWarn('Skipping table copy because no columns were found', table)
    return
  }
  const names = columns.map(quote).join(', ')
  const rows = await source.values<unknown[]>(sql.raw(`SELECT ${names} FROM ${quote(table)}`))
  const target = sql.raw(`INSERT INTO ${quote(table)} (${names}) VALUES `)
  const statements = [
    ...clearDestination ? [destination.run(sql.raw(`DELETE FROM ${quote(table)}`))] : [],
    ...rows.map(row => destination.run(sql`${target}(${sql.join(row.map(value => sql`${value}`), sql`, `)})`)),
    // Deleted in the same batch, so that the new workspace never has settings of the other one or of the whole device.
    ...table === 'settings'
      ? [
          destination.delete(schemaSettings).where(
            or(inArray(schemaSettings.key, [...OWN_SETTING_KEYS, ...MASTER_SETTING_KEYS]), like(schemaSettings.key, `${PROMPT_OVERRIDE_KEY_PREFIX}%`)),
          ),
        ]
      : [],
  ]
  const [first, ...others] = statements
  if (first)
    await destination.batch([first, ...others])
}

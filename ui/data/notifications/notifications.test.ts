/*
 * Checks what the log keeps of a failure, how its search matches, and what the purge deletes.
 * Entries go in through the logger, or straight into the table where a test needs a date of its
 * own.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { schemaNotifications } from '../schema/schema.ts'
import { useNotificationLogger } from './notificationLogger.ts'
import { countNotifications, fetchNotifications, purgeNotificationsOlderThan } from './notifications.ts'

describe('notifications log', () => {
  beforeEach(openTestWorkspaceDb)

  it('keeps what failed: the message for the user and the error\'s own', async () => {
    const { exposeException, exposeInfo } = useNotificationLogger()
    await exposeException({ error: new TypeError('fetch failed'), message: 'The model list could not be read' })
    await exposeInfo({ message: 'Änderung zu 100%' })

    const [failure] = await fetchNotifications({ level: 'error', limit: 50, offset: 0 })
    expect(failure).toMatchObject({
      message: 'The model list could not be read',
      metadata: { errorMessage: 'fetch failed', errorName: 'TypeError' },
    })
    // These words stand only in the metadata and in another case, so the search must cover
    // `errorMessage` and ignore case.
    expect(await countNotifications({ search: 'fetch FAILED' })).toBe(1)
    expect(await countNotifications({ search: 'änderung' })).toBe(1)
    // The sign is searched for as it stands. As a wildcard it would count both entries.
    expect(await countNotifications({ search: '%' })).toBe(1)
  })

  it('purges only what is older than the given days', async () => {
    const db = await openTestWorkspaceDb()
    // Only 'old' gets a date; 'new' relies on the default of the column.
    await db.insert(schemaNotifications).values([
      { level: 'info', message: 'old', createdAt: '2020-01-01 00:00:00' },
      { level: 'info', message: 'new' },
    ])
    await purgeNotificationsOlderThan(30)
    expect((await fetchNotifications({ limit: 50, offset: 0 })).map(({ message }) => message)).toEqual(['new'])
  })
})

/*
 * Defaults for backup settings: no backup made yet, and an interval of 86,400,000 milliseconds.
 */
import type { DataBackupDetails } from '../settings/mirroredSettings.ts'

const ONE_DAY = 24 * 60 * 60 * 1000

export const DEFAULT_BACKUP_INTERVAL = ONE_DAY
export const DEFAULT_BACKUP_DETAILS: DataBackupDetails = { hasBeenBackedUpOnce: false, backupInterval: DEFAULT_BACKUP_INTERVAL }

import type { RouteLocationRaw } from 'vue-router'
import type { OldDatabase } from './oldDatabase.ts'

export const LEGACY_MIGRATION_ITEMS = ['conversations', 'prompts', 'providers'] as const
export type LegacyMigrationItem = typeof LEGACY_MIGRATION_ITEMS[number]

/** What is not there now, and why. */
export interface MigrationFailure { name: string, reason: string }

/** What came of one kind of item. */
export interface MigrationOutcome {
  /** How much has come, in words. */
  detail: string
  failures: MigrationFailure[]
  /** What is missing in the file itself, in words. */
  lost?: string
  /** All items failed. */
  hasFailed?: boolean
  /** A button for the user's next step. */
  next?: { label: string, open: () => Promise<RouteLocationRaw> }
}

export interface MigrationContext {
  database: OldDatabase
  signal: AbortSignal
  report: (done: number, total: number, detail?: string) => void
}

/** One line of a run. */
export interface MigrationStatus extends Partial<MigrationOutcome> {
  item: LegacyMigrationItem | 'attachments'
  state: 'waiting' | 'running' | 'success' | 'partly' | 'error'
  progress?: { done: number, total: number }
}

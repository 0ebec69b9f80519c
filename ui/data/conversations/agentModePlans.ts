/*
 * Stores, changes and lists the plans of agent mode, handing back the rows as the database holds
 * them.
 */
import type { AgentModePlanRow } from '../schema/schema.ts'
import { asc, eq } from 'drizzle-orm'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { schemaAgentModePlans as plans } from '../schema/schema.ts'

type NewPlan = typeof plans.$inferInsert

export const insertAgentModePlans = (rows: NewPlan[]): Promise<AgentModePlanRow[]> => getWorkspaceDb().insert(plans).values(rows).returning()

export function updateAgentModePlan(id: string, changes: Partial<NewPlan>): Promise<AgentModePlanRow[]> {
  // An unknown id is no error: the result is then an empty list.
  return getWorkspaceDb().update(plans).set(changes).where(eq(plans.id, id)).returning()
}

/** The plans of a split, the oldest first. */
export function fetchAgentModePlans(splitId: string): Promise<AgentModePlanRow[]> {
  // The id settles the order of plans created at the same time.
  return getWorkspaceDb().select().from(plans).where(eq(plans.chatSplitId, splitId)).orderBy(asc(plans.createdAt), asc(plans.id))
}

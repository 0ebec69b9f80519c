/*
 * Tells Drizzle's relational queries how to go from crews to their members and from toolsets to
 * their tools. A `many` side names no columns and takes them from the `one` side across from it,
 * so the two must be kept as a pair.
 */
import { relations } from 'drizzle-orm'
import { schemaCrewPersonas, schemaCrews } from './personas.ts'
import { schemaToolConfigs, schemaTools, schemaToolsets, schemaToolsToToolsets } from './tools.ts'

/** The relations that queries name. They need no foreign key in the database. */

export const relationsCrews = relations(schemaCrews, ({ many }) => ({
  personas: many(schemaCrewPersonas),
}))

export const relationsCrewPersonas = relations(schemaCrewPersonas, ({ one }) => ({
  crew: one(schemaCrews, { fields: [schemaCrewPersonas.crewId], references: [schemaCrews.id] }),
}))

export const relationsToolsets = relations(schemaToolsets, ({ many }) => ({
  toolsToToolsets: many(schemaToolsToToolsets),
}))

/**
 * `config` is matched by the link's own id, so a configuration stored under the default toolset id
 * doesn't appear here.
 */
export const relationsToolsToToolsets = relations(schemaToolsToToolsets, ({ one }) => ({
  tool: one(schemaTools, { fields: [schemaToolsToToolsets.toolId], references: [schemaTools.id] }),
  toolset: one(schemaToolsets, { fields: [schemaToolsToToolsets.toolsetId], references: [schemaToolsets.id] }),
  config: one(schemaToolConfigs, { fields: [schemaToolsToToolsets.id], references: [schemaToolConfigs.toolsToToolsetsId] }),
}))

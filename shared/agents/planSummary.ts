/**
 * Condenses a plan into counts by status and priority plus its first five entries, with text
 * contents cut to 120 characters.
 */
const MAX_SAMPLES = 5
const PREVIEW_LENGTH = 120

export interface ACPPlanEntry {
  id?: string | null
  status?: string | null
  priority?: string | null
  content?: unknown
}

function countBy(entries: ACPPlanEntry[], field: 'status' | 'priority', missing: string): Record<string, number> {
  // Null and undefined fall under `missing`; an empty string keeps a group of its own.
  const groups = Map.groupBy(entries, entry => entry[field] ?? missing)
  return Object.fromEntries([...groups].map(([value, members]) => [value, members.length]))
}

/** An agent's plan in a form short enough for the log. */
export function summarizeACPPlanEntries(entries: ACPPlanEntry[]) {
  // The label must match the property read below. That group is absent when each entry has a
  // priority, hence the 0.
  const priorityCounts = countBy(entries, 'priority', 'missing')
  return {
    statusCounts: countBy(entries, 'status', 'unknown'),
    priorityCounts,
    missingPriorityCount: priorityCounts.missing ?? 0,
    sampleEntries: entries.slice(0, MAX_SAMPLES).map(({ id, priority, status, content }, index) => ({
      index,
      id: id ?? null,
      priority: priority ?? null,
      status: status ?? null,
      contentPreview: typeof content === 'string' ? content.slice(0, PREVIEW_LENGTH) : null,
    })),
  }
}

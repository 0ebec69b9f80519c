import type { ACPPlanEntry } from '#shared/agents/planSummary.ts'
import type { ChatSplitExtras } from '#ui/data/schema/chatSplitExtras.ts'
import type { AgentModePlanRow } from '#ui/data/schema/schema.ts'
import type { AgentModePlan, AgentModePlanEntry, AgentModePlanSnapshot } from './agentModeMembers.ts'
import { ref, shallowRef } from 'vue'
import { createOrder } from '#shared/createOrder.ts'
import { generateId } from '#ui/core/generateId.ts'
import { logError } from '#ui/core/log/log.ts'
import { fetchAgentModePlans, insertAgentModePlans, updateAgentModePlan } from '#ui/data/conversations/agentModePlans.ts'
import { parseDatabaseTimestamp } from '#ui/data/timestamps.ts'
import { planProgressOf } from '../plan/planProgress.ts'

const MOST_PLANS = 10
const PRIORITIES: readonly unknown[] = ['high', 'medium', 'low'] satisfies AgentModePlanEntry['priority'][]
const STATUSES: readonly unknown[] = ['pending', 'in_progress', 'completed'] satisfies AgentModePlanEntry['status'][]

type SentEntry = Omit<ACPPlanEntry, 'id'> & Partial<Pick<AgentModePlanEntry, 'startedAt' | 'completedAt'>>

function readEntry({ content, priority, status, startedAt, completedAt }: SentEntry): AgentModePlanEntry {
  return {
    content: typeof content === 'string' ? content : '',
    priority: PRIORITIES.includes(priority) ? priority as AgentModePlanEntry['priority'] : 'medium',
    status: STATUSES.includes(status) ? status as AgentModePlanEntry['status'] : 'pending',
    startedAt: startedAt ?? null,
    completedAt: completedAt ?? null,
  }
}

function toSnapshot({ id, entries, totalDurationMs, createdAt }: AgentModePlanRow): AgentModePlanSnapshot {
  const time = parseDatabaseTimestamp(createdAt).getTime()
  return { id, plan: { entries: (entries ?? []).map(readEntry), createdAt: time }, createdAt: time, totalDurationMs: totalDurationMs ?? 0 }
}

/** What the agent means to do in the turn that runs, and what it did in earlier ones. */
export function createSplitPlans(splitId: string) {
  const currentPlan = shallowRef<AgentModePlan | null>(null)
  const planHistory = shallowRef<AgentModePlanSnapshot[]>([])
  const planMarkdown = ref<string | null>(null)
  let rowId: string | undefined
  /** The last plan, if the page ended before its turn. */
  let cutOffId: string | undefined
  const inOrder = createOrder()

  function write(work: () => Promise<unknown>): void {
    inOrder(work).catch(error => logError('[agentMode] A plan could not be saved', error))
  }

  /** The agent sends all of the plan each time, without the times. */
  function update(sent: readonly SentEntry[], now = Date.now()): void {
    const unclaimed = [...currentPlan.value?.entries ?? []]
    const entries = sent.map(readEntry).map((entry) => {
      const place = unclaimed.findIndex(({ content }) => content === entry.content)
      const [before] = place < 0 ? [] : unclaimed.splice(place, 1)
      const completedAt = entry.status === 'completed' ? before?.completedAt ?? now : null
      return { ...entry, startedAt: before?.startedAt ?? (entry.status === 'pending' ? null : now), completedAt }
    })
    currentPlan.value = { entries, createdAt: currentPlan.value?.createdAt ?? now }
    const isNew = rowId === undefined
    const id = rowId ??= generateId()
    const values = { entries: entries.map(entry => ({ ...entry })), isCurrent: true }
    write(() => isNew ? insertAgentModePlans([{ id, chatSplitId: splitId, ...values }]) : updateAgentModePlan(id, values))
  }

  /** Moves the plan into the history. Steps that are still open stay so. */
  function end(): void {
    const plan = currentPlan.value
    const id = rowId
    currentPlan.value = null
    planMarkdown.value = null
    rowId = undefined
    if (!plan?.entries.length || !id)
      return
    const totalDurationMs = planProgressOf(plan).totalElapsedMs
    planHistory.value = [...planHistory.value, { id, plan, createdAt: plan.createdAt, totalDurationMs }].slice(-MOST_PLANS)
    write(() => updateAgentModePlan(id, { isCurrent: false, totalDurationMs }))
  }

  return {
    currentPlan,
    planHistory,
    planMarkdown,
    update,
    end,
    /** The turn goes on in which the page ended: what the agent now tells of its plan belongs to the row of that plan. */
    takeUp(): void {
      planHistory.value = planHistory.value.filter(({ id }) => id !== cutOffId)
      rowId = cutOffId
    },
    /** No turn runs: a plan that is marked as current was cut off. Older versions kept the last one on the split. */
    async load(older: ChatSplitExtras['agentModePlan']): Promise<void> {
      const rows = (await fetchAgentModePlans(splitId)).filter(({ entries }) => entries?.length)
      if (currentPlan.value)
        return
      const last = rows.at(-1)
      cutOffId = last?.isCurrent ? last.id : undefined
      const createdAt = older?.createdAt ?? Date.now()
      planHistory.value = rows.length === 0 && older?.entries.length
        ? [{ id: splitId, plan: { entries: older.entries.map(readEntry), createdAt }, createdAt, totalDurationMs: 0 }]
        : rows.slice(-MOST_PLANS).map(toSnapshot)
    },
    forceCompletePlan(): void {
      if (!currentPlan.value)
        return
      update(currentPlan.value.entries.map(entry => ({ ...entry, status: 'completed' })))
      end()
    },
  }
}

export type SplitPlans = ReturnType<typeof createSplitPlans>

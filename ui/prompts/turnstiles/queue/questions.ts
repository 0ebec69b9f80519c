import type { PromptVariable } from '../../steps/promptVariables.ts'
import type { QueuedStep, QueueState } from './queueState.ts'
import { askedPromptVariables, parsePromptVariable, toVariableName } from '../../steps/promptVariables.ts'

const promptOf = ({ entry }: QueuedStep): string => ('prompt' in entry ? entry.prompt : '') ?? ''

/** What other steps fill in: outputs, and answers at checkpoints. */
function filledByRun({ entry }: QueuedStep): (string | undefined)[] {
  if ('saveOutputAs' in entry && entry.saveOutputAs)
    return [toVariableName(entry.saveOutputAs)]
  return 'promptForVariables' in entry ? (entry.promptForVariables ?? []).map(text => parsePromptVariable(text)?.name) : []
}

/** Everything that the prompts of loaded turnstiles leave open, at once: nobody waits beside a run for its next question. What was typed for others is only proposed. */
function findOpenVariables({ steps, waitingEntries, variables }: QueueState): PromptVariable[] {
  const unasked = waitingEntries.value.filter(({ isLoaded, isAsked }) => isLoaded && !isAsked)
  if (unasked.length === 0)
    return []
  const filled = new Set(steps.value.flatMap(filledByRun))
  const isKnown = (name: string) => filled.has(name) || (variables.hasVariable(name) && !Object.hasOwn(variables.userInputVariables.value, name))
  const open = askedPromptVariables(unasked.map(promptOf).join('\n')).filter(({ name }) => !isKnown(name))
  if (open.length === 0)
    unasked.forEach(step => (step.isAsked = true))
  return open
}

/** What the user has to be asked before a step. The braces of a prompt from the composer may be code: only what it marks as required is asked for. */
export function findQuestion(queue: QueueState, step: QueuedStep): PromptVariable[] {
  const open = findOpenVariables(queue)
  if (open.length > 0 || step.entry.isMeta)
    return open
  const missing = queue.variables.getMissingRequiredVariablesForEntry(step.entry)
  return askedPromptVariables(promptOf(step)).filter(({ name }) => missing.includes(name))
}

/** The run knows it from now on, and the form of the next one begins with it. */
export function answerQuestion({ question, waitingEntries, variables }: QueueState, values: Record<string, string>): void {
  variables.acknowledgeMissingVariables(values)
  waitingEntries.value.forEach(step => (step.isAsked = true))
  question.value = []
}

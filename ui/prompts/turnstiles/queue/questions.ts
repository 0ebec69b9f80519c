import type { TurnstileEntry } from '#ui/data/schema/turnstileEntries.ts'
import type { PromptVariable } from '../../steps/promptVariables.ts'
import type { QueuedStep, QueueState } from './queueState.ts'
import { askedPromptVariables, nameByQuestion, parsePromptVariable, splitAtPlaceholders, toVariableName } from '../../steps/promptVariables.ts'

const promptOf = ({ entry }: Pick<QueuedStep, 'entry'>): string => ('prompt' in entry ? entry.prompt : '') ?? ''

/** Steps are asked about together and filled in one by one. Where different choices or numbers without a name would share one, those of the new steps get their own. */
export function nameQuestions(entries: TurnstileEntry[], queued: readonly QueuedStep[]): TurnstileEntry[] {
  const together = askedPromptVariables([...queued, ...entries.map(entry => ({ entry }))].map(promptOf).join('\n'))
  if (!together.some(({ name }) => name === 'selection_2' || name === 'number_2'))
    return entries
  return entries.map((entry) => {
    if ('promptForVariables' in entry)
      return { ...entry, promptForVariables: entry.promptForVariables?.map(nameByQuestion) }
    const prompt = splitAtPlaceholders(promptOf({ entry })).map(({ text, variable }) => variable ? `{{${nameByQuestion(text.slice(2, -2))}}}` : text).join('')
    return 'prompt' in entry ? { ...entry, prompt } : entry
  })
}

/** A loop's counter in an output's name stands for any number. */
const anyCount = (name: string): string => name.replace(/\d+/g, '#')

/** What other steps fill in: outputs, and answers at checkpoints. */
function filledByRun({ entry }: QueuedStep): (string | undefined)[] {
  if ('saveOutputAs' in entry && entry.saveOutputAs) {
    const counted = entry.saveOutputAs.replace(/\{\{[^{}]+\.iteration\s*\}\}/g, '1')
    return [counted === entry.saveOutputAs ? toVariableName(counted) : anyCount(toVariableName(counted))]
  }
  return 'promptForVariables' in entry ? (entry.promptForVariables ?? []).map(text => parsePromptVariable(text)?.name) : []
}

/** Everything that the prompts of loaded turnstiles leave open, at once: nobody waits beside a run for its next question. What was typed for others is only proposed. */
function findOpenVariables({ steps, waitingEntries, variables }: QueueState): PromptVariable[] {
  const unasked = waitingEntries.value.filter(({ isLoaded, isAsked }) => isLoaded && !isAsked)
  if (unasked.length === 0)
    return []
  const filled = new Set(steps.value.flatMap(filledByRun))
  const isKnown = (name: string) =>
    filled.has(name) || filled.has(anyCount(name)) || (variables.hasVariable(name) && !Object.hasOwn(variables.userInputVariables.value, name))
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

/** Keeps the answers for this run, and as a start for the form of the next one. An untouched field was left empty. */
export function answerQuestion({ question, waitingEntries, variables }: QueueState, values: Record<string, string>): void {
  variables.acknowledgeMissingVariables({ ...Object.fromEntries(question.value.map(({ name }) => [name, ''])), ...values })
  waitingEntries.value.forEach(step => (step.isAsked = true))
  question.value = []
}

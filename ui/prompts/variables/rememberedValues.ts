import type { PromptVariable, PromptVariableValues } from '../steps/promptVariables.ts'
import { logError } from '#ui/core/log/log.ts'
import { onBeforeQuit } from '#ui/core/page/onBeforeQuit.ts'
import { savePromptVariableValues } from '#ui/data/prompts/promptVariableValues.ts'

const PAUSE = 500

/** Values not stored yet, by prompt: another prompt may be open by the time they are stored. */
const waiting = new Map<string, PromptVariableValues>()
let timer: ReturnType<typeof setTimeout> | undefined

/** Stores what waits; also before the page leaves this workspace. */
export async function writeRememberedValues(): Promise<void> {
  clearTimeout(timer)
  const edits = [...waiting]
  waiting.clear()
  for (const [promptId, values] of edits)
    (await savePromptVariableValues(promptId, values)).unwrap(rows => rows, error => logError('Failed to remember the values of a prompt', error))
}

/** For the next time that the prompt is tried. Call it for what the user types, not for what was loaded. What comes from the clipboard is read afresh each time. */
export function rememberValues(promptId: string, values: PromptVariableValues, variables: readonly PromptVariable[]): void {
  const kept = Object.entries(values).filter(([name]) => !variables.some(variable => variable.type === 'clipboard' && variable.name === name))
  waiting.set(promptId, { ...waiting.get(promptId), ...Object.fromEntries(kept) })
  clearTimeout(timer)
  timer = setTimeout(writeRememberedValues, PAUSE)
}

onBeforeQuit(writeRememberedValues)

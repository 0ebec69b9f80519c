import type { TurnstileEntry } from '#ui/data/schema/turnstileEntries.ts'
import type { ActiveLoop } from './loops.ts'
import type { PromptVariable, PromptVariableValues } from './promptVariables.ts'
import { reactive, ref } from 'vue'
import { askedPromptVariables, isFieldOfNewsletter, substitutePromptVariables, toVariableName, validatePromptVariableValues } from './promptVariables.ts'

/** Conditions of older turnstiles may name "Share in %" as forms showed it then: "Share_in__". */
const olderName = (name: string): string => name.replace(/[\p{Sc}%]/gu, '_')

/** What one run of a turnstile knows: values that the user typed, outputs of earlier steps, the last texts. */
export function useTurnstileVariables() {
  const variables = reactive(new Map<string, string>())
  const userInputVariables = ref<PromptVariableValues>({})
  const lastAssistantText = ref<string>()
  const lastUserText = ref<string>()

  const setVariable = (name: string, value: string): void => void variables.set(toVariableName(name), value)
  const getAllVariables = (): PromptVariableValues => Object.fromEntries(variables)
  const keep = (values: PromptVariableValues): void => Object.entries(values).forEach(([name, value]) => setVariable(name, value))
  /** An empty value replaces a default only when the user was shown the field. */
  const isLeftEmpty = ({ name, defaultValue }: PromptVariable, placeholder: string): boolean =>
    variables.get(name)?.trim() === ''
    && (Object.hasOwn(userInputVariables.value, name) ? !isFieldOfNewsletter(placeholder) : defaultValue === undefined)

  return {
    /** What was typed last; forms begin with it. */
    userInputVariables,
    setVariable,
    getVariable(name: string): string | undefined {
      const wanted = toVariableName(name)
      return variables.get(wanted) ?? variables.entries().find(([known]) => olderName(known) === wanted)?.[1]
    },
    forgetVariable: (name = ''): void => void variables.delete(name),
    hasVariable: (name: string): boolean => variables.has(toVariableName(name)),
    getAllVariables,
    setUserInputVariables(values: PromptVariableValues): void {
      userInputVariables.value = { ...values }
      keep(values)
    },
    /** The next run asks for these values again. */
    forgetUserInput: (): void => Object.keys(userInputVariables.value).forEach(name => variables.delete(toVariableName(name))),
    /** What the user left empty is not asked for again in this run. */
    acknowledgeMissingVariables(values: PromptVariableValues): void {
      userInputVariables.value = { ...userInputVariables.value, ...values }
      keep(values)
    },
    getMissingRequiredVariablesForEntry(entry: TurnstileEntry): string[] {
      const prompt = 'prompt' in entry ? entry.prompt : undefined
      return validatePromptVariableValues(askedPromptVariables(prompt ?? ''), getAllVariables()).missing
    },
    trackLastMessages(userText?: string, assistantText?: string): void {
      lastUserText.value = userText ?? lastUserText.value
      lastAssistantText.value = assistantText ?? lastAssistantText.value
    },
    getLastAssistantText: () => lastAssistantText.value,
    getLastUserText: () => lastUserText.value,
    /** Counters of loops that do not run stay as written. */
    substituteVariables(text: string, activeLoops: readonly ActiveLoop[] = []): string {
      const counters = activeLoops.map(({ loopId, currentIteration }) => [`${loopId}.iteration`, String(currentIteration)])
      const innermost = activeLoops.at(-1)
      return substitutePromptVariables(text, {
        ...getAllVariables(),
        ...Object.fromEntries(counters),
        ...(innermost && { 'loop.iteration': String(innermost.currentIteration) }),
      }, isLeftEmpty)
    },
    clearVariables(): void {
      variables.clear()
      userInputVariables.value = {}
      lastAssistantText.value = lastUserText.value = undefined
    },
  }
}

export type TurnstileVariables = ReturnType<typeof useTurnstileVariables>

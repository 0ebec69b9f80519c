import type { PromptVariable, PromptVariableType } from '../../steps/promptVariables.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList, formatNotes } from '#ui/core/i18n/languageFormats.ts'

export const VARIABLE_ICONS: Record<PromptVariableType, string> = {
  text: 'tabler:letter-case',
  number: 'tabler:number',
  select: 'tabler:list',
  clipboard: 'tabler:clipboard',
  attachment: 'tabler:paperclip',
  conversation: 'tabler:message',
  split: 'tabler:columns-2',
}

/** "80 → 400"; nothing for a number without limits. */
export const describeRange = ({ min, max }: PromptVariable): string => min === undefined && max === undefined ? '' : `${min ?? '–∞'} → ${max ?? '∞'}`

/** What one can fill in: the choices, the range, or just the type. */
export function describeVariable(variable: PromptVariable): string {
  const label = t(`promptStudio.variableTypes.${variable.type}`)
  return variable.type === 'select' ? formatList(variable.options ?? []) || label : formatNotes([label, describeRange(variable)])
}

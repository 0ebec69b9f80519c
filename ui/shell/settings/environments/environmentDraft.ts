import type { Environment, EnvironmentVariable } from '#ui/data/environments/environmentConfig.ts'
import { holdsWords } from '#shared/searchWords.ts'
import { generateId } from '#ui/core/generateId.ts'
import { MAX_NAME_LENGTH } from '#ui/core/texts/names.ts'

export interface VariableRow extends EnvironmentVariable { id: string }

export const emptyRow = (): VariableRow => ({ id: generateId(), key: '', value: '' })

/** There is always a row to write in. */
export function toRows(variables: readonly EnvironmentVariable[]): VariableRow[] {
  return variables.length ? variables.map(({ key, value }) => ({ id: generateId(), key, value })) : [emptyRow()]
}

/** Half-filled rows are left out; what is kept is kept as it was typed. */
export function toVariables(rows: readonly VariableRow[]): EnvironmentVariable[] {
  return rows.filter(({ key, value }) => key.trim() && value.trim()).map(({ key, value }) => ({ key, value }))
}

/** A key as texts can refer to it: letters, digits and "_". */
export const toVariableKey = (text: string): string => text.replace(/\W/gu, '_')

/** Why an environment cannot have this name, as a message; nothing when it can. */
export function environmentNameProblem(text: string, environments: readonly Environment[], edited?: Environment): string | undefined {
  const name = text.trim()
  if (!name)
    return 'environment.nameRequired'
  if (name === edited?.name)
    return undefined
  if (name.length > MAX_NAME_LENGTH)
    return 'environment.nameTooLong'
  return environments.some(other => other.name === name) ? 'environment.duplicateName' : undefined
}

export function matchesEnvironment({ name, variables }: Environment, search: string): boolean {
  return holdsWords([name, ...variables.map(({ key }) => key)].join(' '), search)
}

import type { EnvironmentVariable } from './environmentConfig.ts'

/** Replaces references such as {VORN_API_KEY}. A reference to an unknown variable stays as it is written. */
export function substituteEnvVars<T extends string | null | undefined>(text: T, variables: readonly EnvironmentVariable[]): T {
  if (!text?.includes('{VORN_'))
    return text
  const values = new Map(variables.map(({ key, value }) => [key.toUpperCase(), value]))
  return text.replace(/\{VORN_(\w+)\}/g, (reference, key: string) => values.get(key.toUpperCase()) ?? reference) as T
}

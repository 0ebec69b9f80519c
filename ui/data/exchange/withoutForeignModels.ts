/** Tells models that can be chosen here from those of another computer. */
export interface KnownProviders {
  ids: readonly string[]
  /** Called for each model that is left out. */
  onForeign: () => void
}

/** A copy of what comes from elsewhere without the models that were chosen there: nobody here has their provider. */
export function withoutForeignModels<T>(record: T, { ids, onForeign }: KnownProviders): T {
  return JSON.parse(JSON.stringify(record), (_, value) => {
    if (typeof value?.providerId !== 'string' || ids.includes(value.providerId))
      return value
    onForeign()
    return undefined
  }) as T
}

import type { ComputedRef } from 'vue'
import { computed } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'

/** What a select of the editor offers, with the texts of its group. */
export function useChoices<T extends string>(
  group: 'transformers' | 'errorHandling' | 'targets' | 'kinds' | 'actions',
  values: T[],
): ComputedRef<{ value: T, label: string }[]> {
  return computed(() => values.map(value => ({ value, label: t(`turnstileEditor.${group}.${value}`) })))
}

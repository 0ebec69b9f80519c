import type { Ref } from 'vue'
import { shallowRef } from 'vue'

/** Chooses an icon of the catalogue for a described item. The subsystem of language models offers it. */
export interface IconFinder {
  /** Whether a model is assigned to the task. */
  isAvailable: () => boolean | Promise<boolean>
  findIcon: (description: string) => Promise<void>
  reset: () => void
  selectedIcon: Readonly<Ref<string | null | undefined>>
  isGenerating: Readonly<Ref<boolean>>
  error: Readonly<Ref<string | Error | null | undefined>>
}

export const iconFinder = shallowRef<IconFinder>()

export function registerIconFinder(finder: IconFinder): void {
  iconFinder.value = finder
}

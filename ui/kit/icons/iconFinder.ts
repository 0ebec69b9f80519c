import type { Ref } from 'vue'

/** Chooses an icon of the catalogue for a described item. */
export interface IconFinder {
  /** Whether a model is assigned to the task. */
  isAvailable: () => boolean | Promise<boolean>
  findIcon: (description: string) => Promise<void>
  reset: () => void
  selectedIcon: Readonly<Ref<string | null | undefined>>
  isGenerating: Readonly<Ref<boolean>>
  error: Readonly<Ref<string | Error | null | undefined>>
}

declare module '#ui/core/room.ts' {
  interface Answers { loadIconFinder: () => Promise<IconFinder> }
}

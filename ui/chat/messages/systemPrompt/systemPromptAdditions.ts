import type { Component } from 'vue'
import type { Lazy } from '#ui/core/room.ts'

declare module '#ui/core/room.ts' {
  interface Room {
    /** Buttons for a system prompt that is being written. They get `fieldId` and `v-model:text`. */
    systemPromptTools?: Lazy<Component>[]
    /** Under the system prompt of a split, such as what its project attaches. They get `splitId`. */
    systemPromptNotes?: Lazy<Component>[]
  }
}

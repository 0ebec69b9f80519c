import type { Component } from 'vue'
import type { Lazy } from '#ui/core/room.ts'
import type { ConversationTextProjectRow } from '../schema/schema.ts'
import { additions } from '#ui/core/room.ts'

/** Something that a project hands to its conversations, chosen in the project's editor. */
export interface ProjectField {
  id: string
  /** Small numbers come first. */
  order: number
  /** Has the property `formId`: what the user chooses is kept under that id until the project is saved. */
  component: Lazy<Component>
  /** Fills the form with what the project has, or with nothing for a new one. */
  load: (formId: string, project?: ConversationTextProjectRow) => unknown
  /** What is to be stored of the form; `extras` are laid over those that the project has. */
  valuesOf: (
    formId: string,
  ) => Promise<Partial<Pick<ConversationTextProjectRow, 'attachments' | 'rtdInfo' | 'toolsetsInfo' | 'liveContextsInfo' | 'modelInfo' | 'extras'>>>
  /** Whether the user is choosing on another page, while the editor waits out of sight. */
  isAway?: (formId: string) => boolean
}

declare module '#ui/core/room.ts' {
  interface Room { projectFields?: ProjectField[] }
}

export const projectFields = (): ProjectField[] => additions('projectFields').sort((a, b) => a.order - b.order)

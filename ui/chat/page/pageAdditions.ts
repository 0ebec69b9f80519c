import type { Component } from 'vue'
import type { Lazy } from '#ui/core/room.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'

declare module '#ui/core/room.ts' {
  interface Room {
    /** Buttons in the conversation's title bar. */
    conversationButtons?: Lazy<Component>[]
    /** Lines between title bar and splits that show themselves while there is something to tell. */
    conversationNotices?: Lazy<Component>[]
    /** Beside the splits: panels that show themselves when they are opened. */
    conversationPanels?: Lazy<Component>[]
    /** Each adds a group to the menu of the open conversation. */
    conversationMenus?: (() => MenuItem[])[]
  }
  interface Answers {
    /** Shows where a conversation that is not saved yet will be kept. */
    projectPath: Lazy<Component>
  }
}

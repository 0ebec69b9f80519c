import type { Component } from 'vue'
import type { Lazy } from '#ui/core/room.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import type { MessageNode } from '../../tree/messageNode.ts'
import { additions } from '#ui/core/room.ts'

export interface MessageAddOnContext { node: MessageNode, splitId: string }

/** What another room shows with messages. Its component gets the context as properties. */
export interface MessageAddOn {
  id: string
  /** Above the text, among the buttons, or in the place of the model's picture. */
  place: 'above' | 'actions' | 'face'
  component: Lazy<Component>
  isShown: (context: MessageAddOnContext) => boolean
  /** Small numbers come first. */
  order?: number
}

declare module '#ui/core/room.ts' {
  interface Room {
    messageAddOns?: MessageAddOn[]
    /** Each adds a group to the menu of every message. */
    messageMenus?: ((context: MessageAddOnContext) => MenuItem[])[]
    /** Buttons for a message that is being edited. They get `fieldId` and `v-model:text`. */
    messageEditorTools?: Lazy<Component>[]
    /** Each adds to the menu of `BranchNavigator`. */
    branchMenus?: ((context: MessageAddOnContext) => MenuItem[])[]
  }
}

export function messageAddOnsAt(place: MessageAddOn['place'], context: MessageAddOnContext): MessageAddOn[] {
  return additions('messageAddOns').filter(addOn => addOn.place === place && addOn.isShown(context)).sort((a, b) => (a.order ?? 0) - (b.order ?? 0))
}

export const branchMenuItems = (context: MessageAddOnContext): MenuItem[] => additions('branchMenus').flatMap(source => source(context))
export const messageMenuItems = (context: MessageAddOnContext): MenuItem[] => additions('messageMenus').flatMap(source => source(context))

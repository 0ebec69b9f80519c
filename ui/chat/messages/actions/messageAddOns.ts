import type { Component } from 'vue'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import { shallowReactive } from 'vue'

export interface MessageAddOnContext { node: MessageNode, splitId: string }

/** What another room shows with messages. Its component gets the context as properties. */
export interface MessageAddOn {
  id: string
  /** Above the text, below it, or among the buttons. */
  place: 'above' | 'below' | 'actions'
  component: Component
  isShown: (context: MessageAddOnContext) => boolean
  /** Small numbers come first. */
  order?: number
}

type MenuSource = (context: MessageAddOnContext) => MenuItem[]

const addOns = shallowReactive<MessageAddOn[]>([])
const menuSources = shallowReactive<MenuSource[]>([])

export function registerMessageAddOn(addOn: MessageAddOn): void {
  addOns.push(addOn)
  addOns.sort((a, b) => (a.order ?? 0) - (b.order ?? 0))
}

/** Adds a group to the menu of every message. */
export function registerMessageMenuItems(source: MenuSource): void {
  menuSources.push(source)
}

export function messageAddOnsAt(place: MessageAddOn['place'], context: MessageAddOnContext): MessageAddOn[] {
  return addOns.filter(addOn => addOn.place === place && addOn.isShown(context))
}

export const messageMenuItems = (context: MessageAddOnContext): MenuItem[] => menuSources.flatMap(source => source(context))

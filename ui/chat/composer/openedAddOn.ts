import { shallowReactive } from 'vue'

export interface OpenedAddOn {
  id: string
  /** For pickers with tabs. */
  tab?: string
  /** The picker opens beside this element; without one, beside the add-on's button or what hides it. */
  anchor?: HTMLElement
  /** A sign typed into the prompt has opened the picker: the focus stays in the prompt until the picker's search field takes it. */
  isTyped?: boolean
}

/** The open add-on of each split. */
const opened = shallowReactive(new Map<string, OpenedAddOn>())

export const openedAddOn = (splitId: string): OpenedAddOn | undefined => opened.get(splitId)

/** Opens an add-on of a split that is on screen, wherever its button lies. */
export function openAddOn(splitId: string, id: string, details: Omit<OpenedAddOn, 'id'> = {}): void {
  opened.set(splitId, { id, ...details })
}

export function closeAddOn(splitId: string): void {
  opened.delete(splitId)
}

/** For buttons: a second press closes the add-on, unless it asks for another tab. */
export function toggleAddOn(splitId: string, id: string, details: Omit<OpenedAddOn, 'id'> = {}): void {
  const current = opened.get(splitId)
  if (current?.id === id && current.tab === details.tab)
    closeAddOn(splitId)
  else
    openAddOn(splitId, id, details)
}

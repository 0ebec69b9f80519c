import { shallowReactive } from 'vue'

export interface OpenedAddOn {
  id: string
  /** For pickers with tabs. */
  tab?: string
  /** Beside which it opens; without one, the add-on's button or what hides it. */
  anchor?: HTMLElement
  /** A sign in the prompt has opened it, and one types on: the focus stays there until the picker's search field takes it. */
  isTyped?: boolean
}

/** By split: each has at most one open. */
const opened = shallowReactive(new Map<string, OpenedAddOn>())

/** What is open in a split. */
export const openedAddOn = (splitId: string): OpenedAddOn | undefined => opened.get(splitId)

/** Opens an add-on of a split that is on screen, wherever its button lies. */
export function openAddOn(splitId: string, id: string, details: Omit<OpenedAddOn, 'id'> = {}): void {
  opened.set(splitId, { id, ...details })
}

export function closeAddOn(splitId: string): void {
  opened.delete(splitId)
}

/** For buttons: a second press closes what the first has opened; one for another tab changes to that. */
export function toggleAddOn(splitId: string, id: string, details: Omit<OpenedAddOn, 'id'> = {}): void {
  const current = opened.get(splitId)
  if (current?.id === id && current.tab === details.tab)
    closeAddOn(splitId)
  else
    openAddOn(splitId, id, details)
}

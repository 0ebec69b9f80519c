import type { Component } from 'vue'
import type { Lazy } from '../room.ts'
import { additions } from '../room.ts'

/** What the open conversation is besides a plain chat. */
export interface KindFlags {
  isForgeCanvas: boolean
  isVapor: boolean
  isPersonaMode: boolean
  isCrewSession: boolean
  isAgentMode: boolean
  isImageStudioSession: boolean
}

/** What was dropped on a split from outside the page. */
export interface DroppedItems { files: File[], links: string[] }

export interface ConversationKind {
  /** Remembered as what the user started last. */
  id: string
  /** In the `type` of the conversation's row; a plain chat has none. Stored with users' data. */
  storedType: string | null
  flag?: keyof KindFlags
  /** The parameter `t` in the address of a new conversation. */
  mnemonic?: string
  /** The name by which studios ask for it when they hand over a chat. */
  handoffKind?: string
  icon: string
  /** What the menu for new items says; message key. Without one the menu does not offer it. */
  label?: string
  /** What a new conversation is called until it has a title; message key. Without one it is called like any other. */
  newTitle?: string
  /** Its place in the menu for new items; small numbers come first. */
  order: number
  isDesktopOnly?: boolean
  /** What a split shows instead of messages and composer. It gets `chatSplit` and `number`, and calls `openInRooms` itself. */
  body?: Lazy<Component>
  /** What a split shows in the place of the bar above its chat. It gets `chatSplit` and `number`. */
  bar?: Lazy<Component>
  /** What a split shows in the place of its messages; the composer stays. It gets `splitId`. */
  messages?: Lazy<Component>
  /** What a split without messages shows. It gets `splitId`. */
  emptyState?: Lazy<Component>
  /** Takes what is dropped on a split, instead of the room that attaches files to prompts. */
  takeDrop?: (splitId: string, dropped: DroppedItems) => unknown
  /** Whether another split may be opened now; without it always. Called again when the state that it reads changes. */
  mayAddSplit?: () => boolean
  /** Splits do not follow their neighbours at first, and a new split does not take over their choices. */
  isSyncOff?: boolean
}

declare module '../room.ts' {
  interface Room { conversationKinds?: ConversationKind[] }
}

const NO_KIND: KindFlags = { isForgeCanvas: false, isVapor: false, isPersonaMode: false, isCrewSession: false, isAgentMode: false, isImageStudioSession: false }

/** In the order of the menu. */
export const conversationKinds = (): ConversationKind[] => additions('conversationKinds').sort((a, b) => a.order - b.order)

/** The kinds that the menu for new items offers in this build. */
export function startableKinds(): (ConversationKind & { label: string })[] {
  const isStartable = (kind: ConversationKind): kind is ConversationKind & { label: string } =>
    Boolean(kind.label && (!kind.isDesktopOnly || globalThis.desktopApi))
  return conversationKinds().filter(isStartable)
}

/** A kind whose room this build lacks counts as a plain chat: its messages can be read all the same. */
function kindWhere(matches: (kind: ConversationKind) => boolean): ConversationKind | undefined {
  return conversationKinds().find(matches) ?? conversationKinds().find(({ storedType }) => storedType === null)
}

export const kindOfStoredType = (type: string | null | undefined): ConversationKind | undefined => kindWhere(({ storedType }) => storedType === (type ?? null))

/** By the flags of the open conversation. */
export const kindOfFlags = (flags: Partial<KindFlags>): ConversationKind | undefined => kindWhere(({ flag }) => flag !== undefined && flags[flag] === true)

export function kindOfMnemonic(mnemonic: string | undefined): ConversationKind | undefined {
  return mnemonic ? conversationKinds().find(kind => kind.mnemonic === mnemonic) : undefined
}

export function kindOfHandoff(handoffKind: string | undefined): ConversationKind | undefined {
  return handoffKind ? conversationKinds().find(kind => kind.handoffKind === handoffKind) : undefined
}

export const flagsOfKind = (kind?: ConversationKind): KindFlags => ({ ...NO_KIND, ...kind?.flag && { [kind.flag]: true } })

export const isPlainKind = (flags: Partial<KindFlags>): boolean => !Object.values(flags).includes(true)

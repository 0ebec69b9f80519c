import type { Component } from 'vue'
import type { RoomCommand } from './page/commands.ts'
import type { PageRoute } from './page/routes.ts'

/** Loaded when it is first needed. */
export type Lazy<T> = () => Promise<T | { default: T }>

/** A single setting that the search of the settings finds. */
export interface SettingsSearchEntry {
  /** What follows the section's key and a dot in the row's `search-id`. */
  id: string
  /** Message keys of title and description, as the row shows them. */
  title: string
  description?: string
  /** Further texts by which it is found, such as its choices. */
  words?: () => string[]
  isDesktopOnly?: boolean
  /** Whether the row shows now; without it always. */
  isOffered?: () => boolean
}

/** A section of the settings page. */
export interface SettingsSection {
  /** Last part of the page's address. */
  key: string
  /** Message key; `count` chooses between the text's forms for one thing and for many. */
  label: string
  count?: number
  /** Message key of the line beside the title, or what answers it. */
  subtitle?: string | (() => string)
  icon: string
  group: 'app' | 'providersAndEngines' | 'models' | 'insights' | 'integrations' | 'data'
  /** Its place within the group; small numbers come first. */
  order: number
  isDesktopOnly?: boolean
  /** Takes the whole page: its lines are long. */
  isWide?: boolean
  body: Lazy<Component>
  /** Work that goes on in this section, shown as a ring beside its name, or as a warning once it has failed. Called again when the state that it reads changes. */
  progress?: () => { active: boolean, value: number, label: string, hasFailed?: boolean }
  /** Every setting on its page; a name alone stands for the texts of that name. */
  searchEntries?: (string | SettingsSearchEntry)[]
}

/** Work that goes on in an area, told beside its entry. */
export interface EntryActivity {
  count: number
  title: string
  subtitle: string
  icon: string
  /** Nothing goes on any more, and what has failed waits for the user. */
  hasFailed?: boolean
  /** Whether the number says something at a glance. Without it the icon stands alone where there is little room. */
  isCounted?: boolean
  /** What the number is made of, where that is more than one thing. */
  parts?: { icon: string, label: string, count: number }[]
  /** The work goes on all the time: a dot says so, and there is nothing to follow. */
  isLasting?: boolean
  /** Where the work can be followed, when that is not the area's own page. */
  route?: string
}

/** An area of the program, at the foot of the sidebar and in the rail. */
export interface FooterEntry {
  id: string
  /** Message key. */
  label: string
  icon: string
  /** The area's page. */
  route?: string
  /** What an entry without a page does, such as opening a dialog. */
  open?: () => unknown
  /** Its place until the user moves it; small numbers come first. */
  order: number
  /** Needs the desktop process. The entry keeps its stored place in a build that lacks it. */
  desktopOnly?: boolean
  /** For an area that stands only in the rail: the sidebar's entry that leads there and tells what goes on. */
  sidebarEntry?: string
  /** Answers what goes on in the area now; nothing while all is quiet. Called again when the state that it reads changes. */
  activity?: Lazy<() => EntryActivity | undefined>
}

/**
 * Questions that a lower floor asks and one room answers, such as which persona speaks in a split.
 * The floor that asks declares them: `declare module '#ui/core/room.ts' { interface Answers { … } }`.
 */

export interface Answers {}

/**
 * All that a room adds to the program, as data and late imports. `ui/rooms.ts` lists the records.
 * A floor that takes further additions declares them here in the same way as `Answers`.
 */
export interface Room {
  /** The name of its folder. */
  name: string
  pages?: PageRoute[]
  settings?: SettingsSection[]
  /** Rows in the general settings: how the room's add-ons begin in new conversations. */
  addOnSettings?: Lazy<Component>[]
  footer?: FooterEntry[]
  /** Small buttons at the top of the sidebar. */
  sidebarControls?: Lazy<Component>[]
  /** Rows at the very end of the sidebar, which keep their place. The rail has room for an icon and says so by "isNarrow". */
  sidebarFoot?: Lazy<Component>[]
  /** Dialogs and drawers that any page can open; they stand beside the page once. */
  dialogs?: Lazy<Component>[]
  /** What the command palette offers besides pages of settings and new conversations. */
  commands?: RoomCommand[]
  /** What shortcuts do on every page, by their ids. Those that only open a page are found by its address. */
  shortcuts?: Record<string, () => unknown>
  /** Runs once the first screen stands, side by side with the others. */
  startUp?: Record<string, () => unknown>
  answers?: Partial<Answers>
}

const rooms: Room[] = []

export function openRoom(room: Room): void {
  for (const question of Object.keys(room.answers ?? {}) as (keyof Answers)[]) {
    if (answerOf(question))
      throw new Error(`Two rooms answer "${question}"; the second is "${room.name}"`)
  }
  rooms.push(room)
}

type ListKey = { [K in keyof Room]-?: NonNullable<Room[K]> extends readonly unknown[] ? K : never }[keyof Room]
type Item<K extends ListKey> = NonNullable<Room[K]> extends readonly (infer T)[] ? T : never

/** What all rooms add under one key, in the order of the rooms. */
export const additions = <K extends ListKey>(key: K): Item<K>[] => rooms.flatMap(room => (room[key] ?? []) as Item<K>[])

type TableKey = 'shortcuts' | 'startUp'
export const additionsByName = (key: TableKey): [string, () => unknown][] => rooms.flatMap(room => Object.entries(room[key] ?? {}))

/** The function by which a room answers; nothing while no room does. */
export function answerOf<K extends keyof Answers>(question: K): Answers[K] | undefined {
  return rooms.find(room => room.answers?.[question] !== undefined)?.answers?.[question]
}

/** For tests, which open rooms of their own. Answers how to close it again. */
export function openRoomForTest(room: Partial<Room>): () => void {
  const opened = { name: 'test', ...room }
  rooms.unshift(opened)
  return () => void rooms.splice(rooms.indexOf(opened), 1)
}

import type { RouteLocationRaw } from 'vue-router'

/** What a command may look at before it offers itself. */
export interface CommandContext {
  isConversationRoute: boolean
  /** The page has a sidebar that can be hidden. */
  hasSidebar: boolean
  /** A dialog or drawer lies over the page that a command would act on. */
  hasBlockingOverlay: boolean
  isVaporMode: boolean
  /** The open conversation takes another split now. */
  mayAddSplit: boolean
  /** The conversation exists only until it is left, or until its first prompt. */
  isTransientConversation: boolean
  activeConversationId?: string
}

export const COMMAND_SECTIONS = ['create', 'navigation', 'settings', 'conversations', 'messages', 'desktop', 'more'] as const
export type CommandSection = typeof COMMAND_SECTIONS[number]

/** An entry of the command palette. */
export interface CommandPaletteCommand {
  id: string
  label: string
  description: string
  /** Who says the text that the description quotes. Kept apart, since that text may run from right to left. */
  speaker?: string
  icon: string
  /** Stands in the icon's place, as a dot. */
  colorDot?: string
  section: CommandSection
  /** Further words by which it is found. */
  keywords: string[]
  /** Names that the command has in other programs. Found by these, it is listed last, in the section "more". */
  otherWords?: string[]
  shortcutId?: string
  /** Listed only once something is typed. */
  requiresQuery?: boolean
  /** The query for which the command was found elsewhere: it is listed for that query whatever its texts say. */
  foundFor?: string
  isVisible?: (context: CommandContext) => boolean
  /** Stands below all others of its section. */
  isLast?: boolean
  execute?: () => unknown
  keepOpen?: boolean
  /** Choices that the palette shows in place of its list. */
  children?: CommandPaletteCommand[]
  /** Tries the choice out while it is selected. */
  preview?: () => void
  revertPreview?: () => void
}

/** A command of a room. Its texts are `commandPalette.commands.<name>.label` and `.description`. */
export interface RoomCommand extends Pick<CommandPaletteCommand, 'icon' | 'keywords' | 'shortcutId' | 'isVisible'> {
  name: string
  /** "navigation" without one. */
  section?: CommandSection
  /** Page that it opens. */
  to?: RouteLocationRaw & (string | { path: string })
  execute?: () => unknown
  /** What the palette asks next. While there is nothing to choose from, the command is not listed. */
  choices?: () => { id: string, label: string, execute: () => unknown }[]
  isDesktopOnly?: boolean
}

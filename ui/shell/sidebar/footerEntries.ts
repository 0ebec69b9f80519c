import { isRunningAsApp } from '#ui/core/desktop.ts'

export interface FooterEntry {
  id: string
  /** Catalogue key. */
  label: string
  icon: string
  route: string
  /** Needs the desktop process. The entry keeps its stored place in a build that lacks it. */
  desktopOnly?: boolean
}

/** The areas of the program, in their first order. A new area adds its line; "settings" stays last. */
export const FOOTER_ENTRIES: FooterEntry[] = [
  { id: 'settings', label: 'settings.title', icon: 'tabler:settings', route: '/settings/general' },
]

export const isEntryShown = ({ desktopOnly }: FooterEntry): boolean => !desktopOnly || isRunningAsApp

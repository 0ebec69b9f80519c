export type GuidedMode = 'fit' | 'serve' | 'learn'
export type ExplorerMode = 'welcome' | GuidedMode | 'explorer'

/** The guided modes in their order, then the Free Explorer. The texts under `modes` name them. */
export const EXPLORER_MODES: { id: Exclude<ExplorerMode, 'welcome'>, icon: string, accentClass: string }[] = [
  { id: 'fit', icon: 'tabler:ruler-measure', accentClass: 'text-blue-600 dark:text-blue-400' },
  { id: 'serve', icon: 'tabler:users-group', accentClass: 'text-violet-600 dark:text-violet-400' },
  { id: 'learn', icon: 'tabler:school', accentClass: 'text-amber-600 dark:text-amber-400' },
  { id: 'explorer', icon: 'tabler:compass', accentClass: 'text-emerald-600 dark:text-emerald-400' },
]

export const isExplorerMode = (value: unknown): value is ExplorerMode => value === 'welcome' || EXPLORER_MODES.some(({ id }) => id === value)

/** The open mode, and how far the user has come in a guided one. */
export interface ContextExplorerGuide {
  mode: ExplorerMode
  engineSelected: boolean
  /** Index of the step that is asked now. */
  step: number
}

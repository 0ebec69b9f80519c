import type { ItemList } from '../records/knowledgeStacks.ts'

interface KindLook {
  icon: string
  iconClass: string
  /** The icon of the only button in the bucket's head. */
  addIcon: string
  /** Takes what is dropped on it: files, or text. */
  isDropTarget?: boolean
}

/** The buckets of a stack. Their texts are `knowledgeStack.kinds.<kind>`. */
export const SOURCE_KINDS: Record<ItemList, KindLook> = {
  folders: { icon: 'IconKnowledgeStackFolders', iconClass: 'text-amber-600 dark:text-amber-400', addIcon: 'tabler:folder-open', isDropTarget: true },
  files: { icon: 'IconKnowledgeStackFiles', iconClass: 'text-blue-600 dark:text-blue-400', addIcon: 'tabler:folder-open', isDropTarget: true },
  notes: { icon: 'IconKnowledgeStackNotes', iconClass: 'text-green-600 dark:text-green-400', addIcon: 'tabler:plus', isDropTarget: true },
  youTubeLinks: { icon: 'tabler:brand-youtube', iconClass: 'text-red-600 dark:text-red-400', addIcon: 'tabler:plus', isDropTarget: true },
  webLinks: { icon: 'tabler:world', iconClass: 'text-sky-600 dark:text-sky-400', addIcon: 'tabler:plus', isDropTarget: true },
  conversations: { icon: 'tabler:messages', iconClass: 'text-indigo-600 dark:text-indigo-400', addIcon: 'tabler:plus' },
  conversationProjects: { icon: 'tabler:folder', iconClass: 'text-violet-600 dark:text-violet-400', addIcon: 'tabler:plus' },
}

const FILE_ICONS: Record<string, string> = {
  pdf: 'tabler:file-type-pdf',
  docx: 'tabler:file-type-docx',
  xlsx: 'tabler:file-spreadsheet',
  csv: 'tabler:file-type-csv',
  md: 'tabler:markdown',
}
export const fileIcon = (name: string): string => FILE_ICONS[name.split('.').at(-1) ?? ''] ?? 'tabler:file'

/** How files and watched sources keep up with what they come from. Their texts are `knowledgeStack.modes.<mode>`. */
export const UPDATE_MODES = {
  static: 'tabler:file',
  dynamic: 'tabler:refresh',
  sync: 'tabler:refresh-dot',
  manual: 'tabler:hand-stop',
  watchReprocess: 'tabler:eye-check',
  watchCompose: 'tabler:refresh',
  ignore: 'tabler:eye-off',
} as const
export type UpdateMode = keyof typeof UPDATE_MODES

export const LOAD_MODES: UpdateMode[] = ['static', 'dynamic', 'sync']
export const WATCH_MODES: UpdateMode[] = ['manual', 'watchReprocess', 'watchCompose', 'ignore']
export const isWatchable = (kind: ItemList): boolean => kind === 'folders' || kind === 'conversations' || kind === 'conversationProjects'

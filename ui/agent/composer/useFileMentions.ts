/*
 * Suggests files while a mention is being typed and swaps the chosen one in as a pill. The text
 * before the caret yields a query, which filters the folder's listing into rows; keys and clicks
 * then end in the same `choose`.
 */
import type { Ref } from 'vue'
import type { WorkspaceFileEntry } from '#shared/channels/workspaceFiles.ts'
import type { PromptPill } from './promptDocument.ts'
import { useLocalStorage } from '@vueuse/core'
import { computed, ref, watch } from 'vue'
import { formsOf } from '#ui/chat/quickCommands/useTypedSign.ts'
import { findFiles } from './findFiles.ts'
import { filePill } from './promptDocument.ts'
import { useSuggestionKeys } from './useSuggestionKeys.ts'
import { listingOf, readWorkspaceFiles, recentFilesOf, rememberFile } from './workspaceFiles.ts'

interface FileMentionsOptions {
  /** Where the agent works. */
  folder: () => string
  textBeforeCaret: Ref<string>
  insertPill: (pill: PromptPill, replaced: number) => void
}

const SIGNS = formsOf('@').join('')
const MENTION = new RegExp(`(?:^|\\s)[${SIGNS}]([^\\s${SIGNS}]*)$`)

/** The files of the agent's folder, after an "@". */
export function useFileMentions({ folder, textBeforeCaret, insertPill }: FileMentionsOptions) {
  const isFuzzy = useLocalStorage('agentMode.fuzzyFileSearch', true)
  // Empty right after the sign, undefined outside a mention.
  const query = computed(() => MENTION.exec(textBeforeCaret.value)?.[1])
  const isDismissed = ref(false)
  const isOpen = computed(() => query.value !== undefined && !isDismissed.value)
  // Fires when a mention begins or ends, not for each letter, so a dismissed list stays closed
  // until the next mention.
  watch(() => query.value === undefined, (isOver) => {
    isDismissed.value = false
    if (!isOver && folder())
      void readWorkspaceFiles(folder())
  })

  const listing = computed(() => listingOf(folder()))
  const recent = computed(() => query.value === '' ? recentFilesOf(folder()) : [])
  const rows = computed(() => isOpen.value ? [...recent.value, ...findFiles(listing.value?.files ?? [], query.value!, isFuzzy.value)] : [])

  function choose(file: WorkspaceFileEntry): void {
    insertPill(filePill(file), query.value!.length + 1)
    rememberFile(folder(), file)
  }

  return {
    isOpen,
    isFuzzy,
    rows,
    /** So many of the rows were mentioned lately. */
    recentCount: computed(() => recent.value.length),
    listing,
    choose,
    ...useSuggestionKeys({ items: rows, isOpen, choose, close: () => isDismissed.value = true }),
  }
}

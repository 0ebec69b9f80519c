import type { CommandPaletteCommand } from '#ui/core/page/commands.ts'
import { defineStore } from 'pinia'
import { computed, ref, shallowRef, watch } from 'vue'
import { formatShortcutBinding } from '#ui/core/typing/keyBinding.ts'
import { useWorkspaceLockStore } from '#ui/data/lock/workspaceLockStore.ts'
import { useKeyboardShortcutsStore } from '#ui/kit/shortcuts/keyboardShortcutsStore.ts'
import { useCommandContext } from './commandContext.ts'
import { usePaletteCommands } from './paletteCommands.ts'
import { rankCommands } from './rankCommands.ts'
import { usePaletteSearch } from './usePaletteSearch.ts'

const RECENT_COMMANDS = 20
/** In longer lists of choices, the user types a few letters instead. */
const MOST_CHOICES = 60

/** One list over the whole program, by which a few letters lead to a command, a setting, a conversation or a message. */
export const useCommandPaletteStore = defineStore('commandPaletteStore', () => {
  const lock = useWorkspaceLockStore()
  const shortcuts = useKeyboardShortcutsStore()
  const context = useCommandContext()
  const isOpen = ref(false)
  const query = ref('')
  const selectedId = ref<string>()
  /** The user has selected the command: it was not only the first. */
  let isChosen = false
  const recentCommandIds = ref<string[]>([])
  /** The commands whose choices are shown, with what was typed before. */
  const drillStack = shallowRef<{ parentCommand: CommandPaletteCommand, previousQuery: string }[]>([])
  const previewed = shallowRef<CommandPaletteCommand>()

  const commands = usePaletteCommands()
  const { hitCommands, isStillSearching } = usePaletteSearch(query, isOpen)
  const page = computed(() => drillStack.value.at(-1)?.parentCommand)
  const canOpen = computed(() => lock.isStatusReady && !lock.isWorkspaceLocked)

  function shortcutLabelOf(id: string): string | undefined {
    const binding = shortcuts.shortcuts.find(shortcut => shortcut.id === id)?.binding
    return binding ? formatShortcutBinding(binding) : undefined
  }

  // A closed palette computes nothing.
  const results = computed(() => isOpen.value
    ? rankCommands({
        commands: page.value?.children ?? [...commands.value, ...hitCommands()],
        context: context.value,
        query: query.value,
        recentIds: recentCommandIds.value,
        shortcutLabelOf,
      })
        // The last section waits for the search: as the only result it would be selected, and stay so below the chats that are found.
        .filter(({ command }) => command.section !== 'more' || !isStillSearching.value)
        .slice(0, page.value ? MOST_CHOICES : undefined)
    : [])
  const isListed = (id?: string) => results.value.some(({ command }) => command.id === id)
  const selectedCommand = computed(() => (results.value.find(({ command }) => command.id === selectedId.value) ?? results.value[0])?.command)

  // A command that the user has selected stays selected while it is listed. Any other is replaced by the
  // best result with each letter: else "workspace" and Enter would begin a new conversation, the first
  // result before.
  watch([results, query], ([found, text], [, before]) => {
    isChosen &&= isListed(selectedId.value)
    if (!isListed(selectedId.value) || (text !== before && !isChosen))
      selectedId.value = found[0]?.command.id
  }, { flush: 'sync' })

  function selectCommand(id: string | undefined): void {
    selectedId.value = id
    isChosen = true
  }

  function endPreview(): void {
    previewed.value?.revertPreview?.()
    previewed.value = undefined
  }

  watch(selectedCommand, (command) => {
    if (command?.id === previewed.value?.id)
      return
    endPreview()
    command?.preview?.()
    previewed.value = command?.preview && command
  }, { flush: 'sync' })

  function open(initialQuery = ''): void {
    if (!canOpen.value)
      return
    query.value = initialQuery
    isOpen.value = true
  }

  function close(): void {
    endPreview()
    isOpen.value = false
    query.value = ''
    drillStack.value = []
  }

  watch(canOpen, can => can || close())

  /** Steps through the list, and from its end to its beginning. */
  function select(step: 1 | -1): void {
    const index = results.value.findIndex(({ command }) => command === selectedCommand.value)
    selectCommand(results.value.at((index + step) % results.value.length)?.command.id)
  }

  function drillOut(): void {
    const top = drillStack.value.at(-1)
    if (!top)
      return
    endPreview()
    drillStack.value = drillStack.value.slice(0, -1)
    query.value = top.previousQuery
  }

  async function executeCommand(id = selectedCommand.value?.id): Promise<void> {
    const command = results.value.find(result => result.command.id === id)?.command
    if (!command)
      return
    if (command.children?.length) {
      drillStack.value = [...drillStack.value, { parentCommand: command, previousQuery: query.value }]
      query.value = ''
      return
    }
    if (command.keepOpen) {
      const place = results.value.findIndex(result => result.command === command)
      await command.execute?.()
      // Selects the result that has replaced the command.
      return isListed(id) ? undefined : selectCommand(results.value[place]?.command.id)
    }
    recentCommandIds.value = [command.id, ...recentCommandIds.value.filter(recent => recent !== command.id)].slice(0, RECENT_COMMANDS)
    // What the command opens would lie below the palette.
    close()
    await command.execute?.()
  }

  return {
    isOpen,
    query,
    results,
    /** While true, an empty list may still get results. */
    isSearching: computed(() => !page.value && isStillSearching.value),
    selectedCommandId: computed(() => selectedCommand.value?.id),
    isPreviewing: computed(() => previewed.value !== undefined),
    canDrillOut: computed(() => drillStack.value.length > 0),
    currentBreadcrumb: computed(() => page.value?.label),
    open,
    close,
    selectNext: () => select(1),
    selectPrevious: () => select(-1),
    selectCommand,
    executeCommand,
    drillOut,
  }
})

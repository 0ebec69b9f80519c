import type { QuickCommand, QuickCommandContext } from './quickCommand.ts'
import { storeToRefs } from 'pinia'
import { computed, ref, watch } from 'vue'
import { logError } from '#ui/core/log/log.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { useSplitPrompt } from '../session/splitState.ts'
import { quickCommandExecutor } from './quickCommandExecutor.ts'
import { inOwnLanguage, quickCommandRegistry } from './quickCommandRegistry.ts'
import { formsOf } from './useTypedSign.ts'

const SECTIONS = ['assistant', 'user', 'chat'] as const

/** A command as the list shows it, under the heading of what it acts on. */
export interface ListedCommand extends QuickCommand { section?: typeof SECTIONS[number] }

/** Commands that are typed in the composer: the trigger symbol, then a few letters. */
export function useQuickCommandState(splitId: string, context: () => QuickCommandContext | undefined) {
  const settings = useSettingsStore()
  const { quickCommandTriggerSymbol } = storeToRefs(settings)
  const prompt = useSplitPrompt(splitId)
  const selectedIndex = ref(0)
  const isDismissed = ref(false)

  const query = computed(() => {
    const trigger = formsOf(quickCommandTriggerSymbol.value).find(form => prompt.value.startsWith(form))
    return trigger === undefined ? undefined : prompt.value.slice(trigger.length)
  })
  /** The context that a command fits: of the latest message, else of the prompt that this one answers. */
  const contextOf = (command: QuickCommand) => {
    const current = context()
    const contexts = current?.targetMessageType === 'assistant' ? [current, { ...current, targetMessageType: 'user' as const }] : current ? [current] : []
    return contexts.find(context => quickCommandExecutor.isAvailable(command, context))
  }
  const found = computed(() => query.value === undefined
    ? []
    : quickCommandRegistry.search(query.value).flatMap((command): ListedCommand[] => {
        const context = contextOf(command)
        return context ? [{ ...inOwnLanguage(command), section: command.group === 'MESSAGE' ? context.targetMessageType : 'chat' }] : []
      }))
  const commands = computed(() => SECTIONS.flatMap(section => found.value.filter(command => command.section === section)))
  /** The typed command exists, but cannot run now. No other one is selected in its place. */
  const isImpossible = computed(() => {
    const named = query.value && quickCommandRegistry.getByAlias(query.value.trim())
    return Boolean(named && context() && !contextOf(named))
  })
  /** Without a matching command, a text that begins with the symbol is a prompt. */
  const isQuickCommandSelectorOpen = computed(() =>
    !isDismissed.value && query.value !== undefined && !query.value.includes('\n') && (commands.value.length > 0 || query.value === '' || isImpossible.value),
  )

  watch([query, isImpossible], ([now]) => {
    // Selects the best match, which may stand further down.
    selectedIndex.value = isImpossible.value ? -1 : Math.max(0, commands.value.indexOf(found.value[0]!))
    if (now === undefined)
      isDismissed.value = false
  })

  const select = (index: number) => selectedIndex.value = (index + commands.value.length) % Math.max(commands.value.length, 1)

  async function run(command: QuickCommand | undefined): Promise<void> {
    const current = command && contextOf(command)
    if (!command || !current)
      return
    prompt.value = ''
    const { error } = await quickCommandExecutor.execute(command, current)
    if (error)
      logError('Quick command failed', command.id, error)
  }

  return {
    query,
    commands,
    selectedIndex,
    isQuickCommandSelectorOpen,
    triggerSymbol: quickCommandTriggerSymbol,
    navigateUp: () => select(Math.max(selectedIndex.value, 0) - 1),
    navigateDown: () => select(selectedIndex.value + 1),
    run,
    selectHighlighted: () => run(commands.value[selectedIndex.value]),
    handleUserDismissal: () => isDismissed.value = true,
    async setTriggerSymbol(symbol: string): Promise<void> {
      const typed = query.value
      // Changes the prompt at the same moment, or the list would close and lose the focus.
      const stop = watch(quickCommandTriggerSymbol, () => typed !== undefined && (prompt.value = symbol + typed), { flush: 'sync' })
      await settings.setSetting(SETTINGS_KEYS.QUICK_COMMAND_TRIGGER_SYMBOL, symbol)
      stop()
    },
  }
}

import type { Ref } from 'vue'
import type { ACPAvailableCommand } from '#shared/agents/sessionEvents.ts'
import type { PromptPill } from './promptDocument.ts'
import { computed, ref, watch } from 'vue'
import { commandPill } from './promptDocument.ts'
import { useSuggestionKeys } from './useSuggestionKeys.ts'

export interface AgentModeSlashCommand extends ACPAvailableCommand { isSkill?: boolean }

interface SlashCommandsOptions {
  /** Without repeats. */
  commands: () => AgentModeSlashCommand[]
  textBeforeCaret: Ref<string>
  isInFirstLine: Ref<boolean>
  insertPill: (pill: PromptPill, replaced: number) => void
}

/** The agent's commands of this name, then skills. An agent that knows a skill reports it itself. */
export function joinCommands(ofAgent: readonly ACPAvailableCommand[], skills: readonly ACPAvailableCommand[]): AgentModeSlashCommand[] {
  const byName = new Map<string, AgentModeSlashCommand>()
  for (const command of [...ofAgent, ...skills.map(skill => ({ ...skill, isSkill: true }))]) {
    const name = command.name.trim().toLowerCase()
    if (name && !byName.has(name))
      byName.set(name, command)
  }
  return [...byName.values()]
}

/** What the agent understands after a "/" at the start of the prompt. */
export function useSlashCommands({ commands, textBeforeCaret, isInFirstLine, insertPill }: SlashCommandsOptions) {
  const query = computed(() => isInFirstLine.value ? /^\/(\S*)$/.exec(textBeforeCaret.value)?.[1]!.toLowerCase() : undefined)
  const isDismissed = ref(false)
  watch(() => query.value === undefined, () => isDismissed.value = false)

  const found = computed(() => {
    const text = query.value
    if (text === undefined || isDismissed.value)
      return []
    return commands().filter(({ name, description }) => name.toLowerCase().startsWith(text) || (text && description?.toLowerCase().includes(text)))
  })
  const isOpen = computed(() => found.value.length > 0)
  const choose = ({ name }: AgentModeSlashCommand) => insertPill(commandPill(name), query.value!.length + 1)
  return { found, isOpen, choose, ...useSuggestionKeys({ items: found, isOpen, choose, close: () => isDismissed.value = true }) }
}

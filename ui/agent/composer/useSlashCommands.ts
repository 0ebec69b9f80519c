import type { Ref } from 'vue'
import type { ACPAvailableCommand } from '#shared/agents/sessionEvents.ts'
import type { PromptPill } from './promptDocument.ts'
import { computed, ref, watch } from 'vue'
import { formsOf } from '#ui/chat/quickCommands/useTypedSign.ts'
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

/** The commands for what follows the "/". Enter takes the first, so that one whose name was written in full must lead. */
export function findCommands(commands: readonly AgentModeSlashCommand[], query: string): AgentModeSlashCommand[] {
  const text = query.toLowerCase()
  if (!text)
    return [...commands]
  const rankOf = ({ name, description }: AgentModeSlashCommand) => {
    const place = name.toLowerCase().indexOf(text)
    return place === 0 ? Number(name.length > text.length) : place > 0 ? 2 : description?.toLowerCase().includes(text) ? 3 : 4
  }
  return [0, 1, 2, 3].flatMap(rank => commands.filter(command => rankOf(command) === rank))
}

const COMMAND = new RegExp(`^[${formsOf('/').join('')}](\\S*)$`)

/** What the agent understands after a "/" at the start of the prompt. */
export function useSlashCommands({ commands, textBeforeCaret, isInFirstLine, insertPill }: SlashCommandsOptions) {
  const query = computed(() => isInFirstLine.value ? COMMAND.exec(textBeforeCaret.value)?.[1] : undefined)
  const isDismissed = ref(false)
  watch(() => query.value === undefined, () => isDismissed.value = false)

  const found = computed(() => query.value === undefined || isDismissed.value ? [] : findCommands(commands(), query.value))
  const isOpen = computed(() => found.value.length > 0)
  const choose = ({ name }: AgentModeSlashCommand) => insertPill(commandPill(name), query.value!.length + 1)
  return { found, isOpen, choose, ...useSuggestionKeys({ items: found, isOpen, choose, close: () => isDismissed.value = true }) }
}

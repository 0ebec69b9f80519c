import type { QuickCommand, QuickCommandContext } from './quickCommand.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { chatCommands } from './chatCommands.ts'
import { messageCommands } from './messageCommands.ts'
import { isVisibleIn } from './quickCommand.ts'

/** How well a command fits what was typed; 0 for not at all. */
function score({ id, label: shownLabel, description, aliases: names }: QuickCommand, query: string): number {
  const label = shownLabel.toLowerCase()
  const aliases = names.map(name => name.toLowerCase())
  if (id === query || label === query)
    return 100
  if (aliases.includes(query))
    return 90
  if (label.startsWith(query))
    return 80
  if (aliases.some(alias => alias.startsWith(query)))
    return 70
  if (label.includes(query))
    return 50
  if (description.toLowerCase().includes(query))
    return 30
  return aliases.some(alias => alias.includes(query)) ? 40 : 0
}

/** The command as the list shows it. */
export function inOwnLanguage(command: QuickCommand): QuickCommand {
  return {
    ...command,
    label: t(`slashCommands.commands.${command.id}.label`),
    description: t(`slashCommands.commands.${command.id}.description`),
  }
}

class QuickCommandRegistry {
  #commands = new Map<string, QuickCommand>()
  #byAlias = new Map<string, QuickCommand>()

  constructor(commands: QuickCommand[] = [...messageCommands, ...chatCommands]) {
    commands.forEach(command => this.register(command))
  }

  get size(): number {
    return this.#commands.size
  }

  /** A later command takes the names that an earlier one had. */
  register(command: QuickCommand): void {
    this.#commands.set(command.id, command)
    for (const name of [...command.aliases, command.label])
      this.#byAlias.set(name.toLowerCase(), command)
  }

  get = (id: string): QuickCommand | undefined => this.#commands.get(id)
  getByAlias = (text: string): QuickCommand | undefined => this.#byAlias.get(text.toLowerCase())
  getAll = (context?: QuickCommandContext): QuickCommand[] => [...this.#commands.values()].filter(command => isVisibleIn(command, context))

  /** The command that a typed text means: its name, else the first name that begins with it. */
  findCommand(text: string): QuickCommand | undefined {
    const query = text.trim().toLowerCase()
    return this.get(query)
      ?? this.getByAlias(query)
      ?? [...this.#byAlias].find(([name]) => name.startsWith(query))?.[1]
      ?? this.getAll().find(({ label }) => label.toLowerCase().includes(query))
  }

  /** The best match first; equal ones in the order of the list. */
  search(text: string, context?: QuickCommandContext): QuickCommand[] {
    const query = text.trim().toLowerCase()
    return this.getAll(context)
      .map(command => ({ command, score: Math.max(score(command, query), score(inOwnLanguage(command), query)) }))
      .filter(found => found.score > 0)
      .sort((a, b) => b.score - a.score)
      .map(({ command }) => command)
  }
}

export const quickCommandRegistry = new QuickCommandRegistry()

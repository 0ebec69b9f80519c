import type { CommandContext, CommandPaletteCommand } from '#ui/core/page/commands.ts'
import { COMMAND_SECTIONS } from '#ui/core/page/commands.ts'
import { compareTexts } from '#ui/core/texts/compareNames.ts'

export interface CommandPaletteResult {
  command: CommandPaletteCommand
  score: number
  shortcutLabel?: string
}

interface Texts { label: string, description: string, keywords: string[], otherWords: string[], shortcut: string }

/** Neither case nor accents nor doubled spaces matter. */
const normalize = (text: string): string => text.normalize('NFKD').replace(/\p{M}+/gu, '').toLowerCase().replace(/\s+/g, ' ').trim()

/** Commands are made once and ranked with each letter. */
const normalized = new WeakMap<CommandPaletteCommand, Omit<Texts, 'shortcut'>>()

function textsOf(command: CommandPaletteCommand, shortcutLabel: string): Texts {
  const texts = normalized.get(command) ?? {
    label: normalize(command.label),
    description: normalize(command.description),
    keywords: command.keywords.map(normalize),
    otherWords: command.otherWords?.map(normalize) ?? [],
  }
  normalized.set(command, texts)
  return { ...texts, shortcut: normalize(shortcutLabel) }
}

/** How well a command fits a query that is normalised already; 0: not at all. */
function scoreTexts(query: string, { label, description, keywords, shortcut }: Texts): number {
  const rules: [score: number, holds: () => boolean][] = [
    [1, () => query === ''],
    [140, () => label === query],
    [124, () => keywords.includes(query)],
    [112, () => label.startsWith(query)],
    [96, () => keywords.some(keyword => keyword.startsWith(query))],
    [88, () => label.includes(query)],
    [52, () => description.includes(query)],
    [44, () => keywords.some(keyword => keyword.includes(query))],
    [36, () => shortcut.includes(query)],
  ]
  const rule = rules.find(([, holds]) => holds())
  if (rule)
    return rule[0]

  const texts = [label, description, ...keywords, shortcut]
  const scores = query.split(' ').map(word => texts.some(text => text.startsWith(word)) ? 18 : texts.some(text => text.includes(word)) ? 12 : 0)
  return scores.includes(0) ? 0 : scores.reduce<number>((sum, score) => sum + score, 0)
}

interface RankingOptions {
  commands: readonly CommandPaletteCommand[]
  context: CommandContext
  query: string
  /** Ids of what ran last, the newest first. */
  recentIds?: readonly string[]
  shortcutLabelOf?: (shortcutId: string) => string | undefined
}

/** Whether the query begins these words, or goes on after them: who types "always answer in German" looks for "always answer". */
const leadsTo = (query: string, words: string): boolean => words.startsWith(query) || (words.includes(' ') && query.startsWith(`${words} `))

/** What fits the query, by section and within it the best first. What ran lately stands higher. */
export function rankCommands({ commands, context, query, recentIds = [], shortcutLabelOf = () => undefined }: RankingOptions): CommandPaletteResult[] {
  const wanted = normalize(query)

  const results = commands.flatMap((command) => {
    if ((command.requiresQuery && !wanted) || command.isVisible?.(context) === false)
      return []
    const shortcutLabel = command.shortcutId && shortcutLabelOf(command.shortcutId)
    const texts = textsOf(command, shortcutLabel ?? '')
    const score = scoreTexts(wanted, texts) || Number(command.foundFor === query.trim())
    if (!score && !texts.otherWords.some(words => leadsTo(wanted, words)))
      return []
    const place = recentIds.indexOf(command.id)
    const bonus = place < 0 ? 0 : Math.max(20 - 3 * place, 5)
    // Other words take no place from a command that fits by its own texts.
    return [{ command: score ? command : { ...command, section: 'more' as const }, score, rank: score + bonus, shortcutLabel }]
  })
  return results
    .sort((a, b) => COMMAND_SECTIONS.indexOf(a.command.section) - COMMAND_SECTIONS.indexOf(b.command.section)
      || Number(a.command.isLast ?? false) - Number(b.command.isLast ?? false)
      || b.rank - a.rank
      // Search results keep their order.
      || (a.command.foundFor ? 0 : compareTexts(a.command.label, b.command.label)))
    .map(({ rank, ...result }) => result)
}

import { t } from '#ui/core/i18n/i18n.ts'

const TEXTS = 'contextExplorer.presetNotes'

/** Translates the note in brackets behind a name: a kind or an example. The names of graphics cards stay. */
function translateNote(note: string): string {
  const [, kind] = /^(?:generic )?(tiny|small|mid|large|huge|unified)$/.exec(note) ?? []
  const [, example] = /^e\.g\., (.+)$/.exec(note) ?? []
  return kind ? t(`${TEXTS}.${kind}`) : example ? t(`${TEXTS}.example`, { name: example }) : note
}

/** A model or graphics card of the tables as the user reads it. */
export function presetName(preset: { name: string }): string
export function presetName(preset?: { name: string }): string | undefined
export function presetName(preset?: { name: string }): string | undefined {
  const [, text, note] = /^(.+) \((.+)\)$/.exec(preset?.name ?? '') ?? []
  return text && note ? t('noted', { text, note: translateNote(note) }) : preset?.name
}

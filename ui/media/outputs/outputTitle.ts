import { t } from '#ui/core/i18n/i18n.ts'
import { currentLanguage } from '#ui/core/i18n/languageFormats.ts'

/** Begins the list of attachments in a stored prompt. The list is never shown. */
const ASSETS_HEADING = '\n\nReference these context assets:'

const STOP_WORDS = new Set('a an the with and or of to in on for at by from make create generate render please image photo picture'.split(' '))
const TITLE_WORDS = 4

/** The prompt with the names of its attachments, so that its words can refer to them. */
export function withAssets(prompt: string, names: readonly string[]): string {
  return names.length > 0 ? [prompt + ASSETS_HEADING, ...names.map(name => `- ${name}`)].join('\n') : prompt
}

/** As the user wrote it. */
export const withoutAssets = (prompt: string): string => prompt.split(ASSETS_HEADING)[0]!

/** A title for what a prompt gives: its first words that say something. */
export function deriveOutputTitle(prompt: string): string {
  const words = withoutAssets(prompt).replace(/[^\p{L}\p{M}\p{N}_\s-]/gu, ' ').split(/\s+/).filter(Boolean)
  const telling = words.filter(word => !STOP_WORDS.has(word.toLowerCase()))
  // Only English titles lose their capitals.
  const isEnglish = currentLanguage().startsWith('en')
  const lower = (words: string[]) => isEnglish ? words.join(' ').toLowerCase() : words.join(' ')
  const title = lower((telling.length > 0 ? telling : words).slice(0, TITLE_WORDS))
  if (!title)
    return t('mediaStudio.untitledOutput')
  // So that the title of a short prompt does not look like the prompt. Only beside words that may be English.
  const isWholePrompt = isEnglish && title === lower(words) && /^[\w\s-]+$/.test(title)
  return title[0]!.toUpperCase() + title.slice(1) + (isWholePrompt ? ' scene' : '')
}

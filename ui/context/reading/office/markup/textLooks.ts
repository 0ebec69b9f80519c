import { raise } from '#ui/core/texts/raisedText.ts'

/** With tracked changes Word also keeps how a text or a paragraph looked before. The package takes both for its looks: words that are no longer crossed out would still be. */
export const withoutFormerLooks = (markup: string): string => markup.replace(/<w:([rp]PrChange)\b[^<>]*[^/<>]>(?:(?!<w:\1\b)[\s\S])*?<\/w:\1>/g, '')

/** Some programs write the paragraph's properties between its runs, too. */
const LAST_RUN = /([^<>]*)<\/a:t>\s*<\/a:r>\s*(?:<a:pPr\b(?:(?!<\/?a:[pr]>)[\s\S])*)?$/
/** In tables of slides the package does not see what stands above the line. */
export function raiseRuns(markup: string): string {
  return markup.replace(
    /(<a:r>\s*<a:rPr\b[^<>]* baseline="[1-9](?:(?!<a:t>|<\/?a:r>)[\s\S])*<a:t>)([^<]*)/g,
    (_, look: string, text: string, place: number, whole: string) => look + raise(text, LAST_RUN.exec(whole.slice(Math.max(0, place - 200), place))?.[1]),
  )
}

/** OpenDocument has two ways to say that small letters stand above the line; the package knows only "super". */
export const nameRaisedLooks = (markup: string): string => markup.replace(/(?<=\bstyle:text-position=")[1-9][\d.]*%(?= \d\d%)/g, 'super')

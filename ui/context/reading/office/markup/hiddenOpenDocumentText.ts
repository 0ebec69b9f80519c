import { readOpenDocumentStyles, valueOf } from './openDocumentStyles.ts'

/** Where a part of an OpenDocument text begins or ends. */
const PARTS = /<(\/?)(text:(?:span|[ph]|section))(?=[\s/>])([^<>]*?)(\/?)>/g

/** Parts that say nothing look like what is around them. */
function withoutHiddenParts(markup: string, hides: (name: string, attributes: string) => boolean | undefined): string {
  let shown = ''
  let shownFrom = 0
  let isHidden = false
  const around: boolean[] = []
  for (const { 0: tag, 1: end, 2: name, 3: attributes, 4: isEmpty, index } of markup.matchAll(PARTS)) {
    if (isEmpty)
      continue
    const wasHidden: boolean = isHidden
    isHidden = (end ? around.pop() : hides(name!, attributes!)) ?? wasHidden
    if (!end)
      around.push(wasHidden)
    if (isHidden && !wasHidden)
      shown += markup.slice(shownFrom, index + tag.length)
    else if (wasHidden && !isHidden)
      shownFrom = index
  }
  return shown + markup.slice(shownFrom)
}

/** Leaves out what the author of an OpenDocument text has hidden, such as notes that must not reach the other side. */
export function hideOpenDocumentText(files: Record<string, string>): Record<string, string> {
  if (!Object.values(files).some(markup => markup.includes(' text:display="none"')))
    return files
  const [findTextStyle, findParagraphStyle] = [readOpenDocumentStyles(files, 'text'), readOpenDocumentStyles(files, 'paragraph')]
  const hidesSection = (name: string, attributes: string) => (name === 'text:section' && valueOf(attributes, 'text:display') === 'none') || undefined
  function hidesText(name: string, attributes: string): boolean | undefined {
    const findStyle = name === 'text:span' ? findTextStyle : findParagraphStyle
    const display = name === 'text:section' ? undefined : findStyle(valueOf(attributes, 'text:style-name'), 'text:display')
    return display && display.value === 'none'
  }
  // A hidden section also hides words that a style shows.
  return Object.fromEntries(Object.entries(files).map(([path, markup]) => [path, withoutHiddenParts(withoutHiddenParts(markup, hidesSection), hidesText)]))
}

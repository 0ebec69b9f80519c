import { readOpenStyles, valueOf } from './openStyles.ts'

/** Where a part of an OpenDocument text begins or ends. */
const OPEN_PARTS = /<(\/?)(text:(?:span|[ph]|section))(?=[\s/>])([^<>]*?)(\/?)>/g

function withoutHiddenParts(markup: string, isHidden: (name: string, attributes: string) => boolean): string {
  let shown = ''
  let shownFrom = 0
  /** The hidden part that is being passed over, and how many of its kind stand in one another there. */
  let hidden: { name: string, depth: number } | undefined
  for (const { 0: tag, 1: end, 2: name, 3: attributes, 4: isEmpty, index } of markup.matchAll(OPEN_PARTS)) {
    if (isEmpty)
      continue
    if (!hidden && !end && isHidden(name!, attributes!)) {
      shown += markup.slice(shownFrom, index + tag.length)
      hidden = { name: name!, depth: 0 }
    }
    if (hidden?.name === name)
      hidden!.depth += end ? -1 : 1
    if (hidden?.depth === 0) {
      shownFrom = index
      hidden = undefined
    }
  }
  return shown + markup.slice(shownFrom)
}

/** Leaves out what the author of an OpenDocument text has hidden, such as notes that must not reach the other side. */
export function hideOpenText(files: Record<string, string>): Record<string, string> {
  if (!Object.values(files).some(markup => markup.includes(' text:display="none"')))
    return files
  const [findTextStyle, findParagraphStyle] = [readOpenStyles(files, 'text'), readOpenStyles(files, 'paragraph')]
  function isHidden(name: string, attributes: string): boolean {
    const findStyle = name === 'text:span' ? findTextStyle : findParagraphStyle
    return (name === 'text:section' ? valueOf(attributes, 'text:display') : findStyle(valueOf(attributes, 'text:style-name'), 'text:display')?.value) === 'none'
  }
  return Object.fromEntries(Object.entries(files).map(([path, markup]) => [path, withoutHiddenParts(markup, isHidden)]))
}

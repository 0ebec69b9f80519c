const MENUS = 'nav, [role="navigation"], [role="search"], [role="menu"], [role="menubar"]'
const EDGES = `header, footer, aside, dialog,
  [role="banner"], [role="contentinfo"], [role="complementary"], [role="dialog"], [role="alertdialog"]`
/** Where pages say themselves what they are about. */
const MATTER = 'main, article, [role="main"]'
/** A part stands for the whole page if this share of the text lies in it. */
const NEARLY_ALL = 0.8

const HIDDEN = ':is([hidden], [style*="display:none"], [style*="display: none"]):not([id], [role])'
/** In letters. A shorter hidden text, such as "Sold out", is meant for another moment. Longer ones can be opened, as can parts that a button names, and tabs. */
const LONGEST_NOTE = 20

export function readText(part: Element): string {
  const copy = part.cloneNode(true) as Element
  copy.querySelectorAll('script, style').forEach(code => code.remove())
  return copy.textContent!.replace(/\s+/g, ' ')
}

const countLetters = (part: Element): number => readText(part).replaceAll(' ', '').length

/**
 * Marks what the page is about, without menus and edges, and answers with the selector of this part.
 * Names of classes do not tell: what they call clutter may be a price, a date or an answer.
 */
export function markMatter(document: Document): string {
  document.querySelectorAll(MENUS).forEach(menu => menu.remove())
  for (const edge of document.querySelectorAll(EDGES)) {
    if (!edge.closest(MATTER) && !edge.querySelector('main, h1'))
      edge.remove()
  }
  for (const note of document.querySelectorAll(HIDDEN)) {
    if (countLetters(note) < LONGEST_NOTE)
      note.remove()
  }
  const body = document.querySelector('body') ?? document.body
  const all = document.createElement('main')
  all.append(...body.childNodes)
  body.append(all)
  const enough = countLetters(all) * NEARLY_ALL
  const matter = [...document.querySelectorAll(MATTER)].findLast(part => countLetters(part) >= enough)!
  matter.setAttribute('data-matter', '')
  return '[data-matter]'
}

/** Rewrites elements whose text Defuddle, which extracts the page, would drop whatever its options are. */
export function prepareForPackage(document: Document): void {
  // The markup of a drawing would be longer than the page. The words in it are enough.
  for (const drawing of document.querySelectorAll('svg'))
    drawing.replaceWith([...drawing.querySelectorAll('text')].map(({ textContent }) => textContent).join(' '))
  // The numbers beside lines of code would be taken for the code.
  document.querySelectorAll('td.gutter').forEach(numbers => numbers.remove())
  document.querySelectorAll('[role="list"], [role="listitem"]').forEach(part => part.removeAttribute('role'))
  // Defuddle keeps only the picture and its caption of such elements.
  for (const box of document.querySelectorAll('figure, span')) {
    const caption = box.querySelector('figcaption')?.textContent ?? ''
    if (box.querySelector('img') && box.textContent!.trim() !== caption.trim())
      box.replaceWith(...box.childNodes)
  }
  // A date beside the first heading passes for that of an article.
  const heading = document.querySelector('h1')
  const title = document.createElement('div')
  heading?.replaceWith(title)
  title.append(heading ?? '')
}

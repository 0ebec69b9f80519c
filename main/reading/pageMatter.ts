const MENUS = 'nav, [role="navigation"], [role="search"], [role="menu"], [role="menubar"]'
const EDGES = `header, footer, aside, dialog,
  [role="banner"], [role="contentinfo"], [role="complementary"], [role="dialog"], [role="alertdialog"]`
const MATTER = 'main, article, [role="main"]'
/** So much of the text lies in the part that stands for the whole page. */
const NEARLY_ALL = 0.8

const HIDDEN = ':is([hidden], [style*="display:none"], [style*="display: none"]):not([id], [role])'
/** Such as "Sold out", for another moment. Longer hidden texts open, as do parts that a button names, and tabs. */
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

/** The package drops the text of some elements, whatever it is told. */
export function prepareForPackage(document: Document): void {
  // Drawings come as a book of marks. Their words are enough.
  for (const drawing of document.querySelectorAll('svg'))
    drawing.replaceWith([...drawing.querySelectorAll('text')].map(({ textContent }) => textContent).join(' '))
  // Numbers beside lines of code are taken for the code.
  document.querySelectorAll('td.gutter').forEach(numbers => numbers.remove())
  document.querySelectorAll('[role="list"], [role="listitem"]').forEach(part => part.removeAttribute('role'))
  // Of what holds a picture only this and its caption stay.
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

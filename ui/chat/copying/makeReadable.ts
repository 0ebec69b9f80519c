import { isPageDark, makeReadableOnWhite } from './darkPage.ts'

const ADDED = '#user-content-footnote-label, [data-url^="#fnref-"], .shiki-pre-topbar, .vorn-code-collapsed-bar, .mermaid-error-badge, .shown-diff > ul, .math-error-note'

/** Parts whose copied text differs from what the page shows. */
export const SPECIAL = [
  // The browser's own copy would have the style that hides it.
  '.undrawn-text',
  '.katex',
  '.math-error',
  '.vorn-code-container',
  '.shown-diff',
  '.file-link[data-file-name]',
  '.remote-picture',
  '.vorn-crew-mention',
  'input[type=checkbox]',
  // Word processors raise and lower only what has no style.
  'sup',
  'sub',
  // Word processors show these two only by their style.
  'del',
  'ins',
  'ruby',
  // The browser's own text has no tab for an empty first cell.
  'td:empty',
  'th:empty',
].join()

/** Paragraphs whose line ends only the page's style keeps. */
export const TYPED = '.is-prompt p, .plain-text'

function breakLines(paragraph: Element): void {
  const walker = document.createTreeWalker(paragraph, NodeFilter.SHOW_TEXT)
  const texts: Text[] = []
  while (walker.nextNode())
    texts.push(walker.currentNode as Text)
  for (const text of texts)
    text.replaceWith(...text.data.split('\n').flatMap((line, index) => index > 0 ? [document.createElement('br'), line] : [line]))
}

/** Turns a copy of rendered text into what one pastes: formulas as their source, where the page has them twice, whole paths, and the code that is folded away. */
export function makeReadable(content: Element): void {
  content.querySelectorAll(ADDED).forEach(element => element.remove())
  // Browsers paste only the last line of code that stands in a block of its own.
  content.querySelectorAll('.code-piece, [data-code-content]').forEach(block => block.replaceWith(...block.childNodes))
  content.querySelectorAll('.vorn-crew-mention').forEach(chip => chip.replaceWith(chip.textContent))
  // One that cannot be read, as with an author's own commands, is a formula for LaTeX, too.
  content.querySelectorAll('.katex, .math-error').forEach((formula) => {
    const display = formula.closest('.katex-display, p.math-error')
    const sign = display ? '$$' : '$'
    // The canvas knows a formula by this element, of which other programs show only the text.
    const source = document.createElement('annotation')
    source.textContent = `${sign}${formula.querySelector('annotation')?.textContent ?? formula.textContent}${sign}`
    // Else formulas that follow each other would share a line.
    if (display)
      source.style.display = 'block'
    display?.matches('p') ? display.replaceChildren(source) : (display ?? formula).replaceWith(source)
  })
  content.querySelectorAll<HTMLElement>('.file-link[data-file-name]').forEach((file) => {
    const { fileName = '', filePathRaw } = file.dataset
    if (filePathRaw && file.textContent.startsWith(fileName))
      file.textContent = filePathRaw
  })
  content.querySelectorAll<HTMLElement>('.remote-picture').forEach(({ dataset }, index, pictures) =>
    pictures[index]!.replaceWith(dataset.alt || dataset.picture!),
  )
  content.querySelectorAll('pre').forEach(code => code.style.removeProperty('display'))
  content.querySelectorAll<HTMLInputElement>('input[type=checkbox]').forEach(box => box.replaceWith(box.checked ? '☑' : '☐'))
  content.querySelectorAll<HTMLElement>('del, ins').forEach(element => element.style.textDecoration = element.matches('del') ? 'line-through' : 'underline')
  // The places of notes have this prefix from the sanitiser, the links to them have none.
  content.querySelectorAll('a[href^="#fn"]').forEach((link) => {
    link.setAttribute('href', link.getAttribute('href')!.replace('#', '#user-content-'))
    link.removeAttribute('target')
  })
  content.querySelectorAll(TYPED).forEach(breakLines)
  if (isPageDark())
    makeReadableOnWhite(content)
}

/** Parts whose copied text differs from what the page shows. */
const SPECIAL = '.katex, .vorn-code-container, .file-link[data-file-name], .remote-picture, .vorn-crew-mention, .shown-diff, .math-error'
const ADDED = '.shiki-pre-topbar, .vorn-code-collapsed-bar, .mermaid-error-badge, .shown-diff > ul, .math-error-note'

/** Turns a copy of rendered text into what one pastes: formulas as their source, where the page has them twice, whole paths, and the code that is folded away. */
export function makeReadable(content: Element): void {
  content.querySelectorAll(ADDED).forEach(element => element.remove())
  content.querySelectorAll('.code-piece').forEach(piece => piece.replaceWith(...piece.childNodes))
  content.querySelectorAll('.vorn-crew-mention').forEach(chip => chip.replaceWith(chip.textContent))
  content.querySelectorAll('.katex').forEach((formula) => {
    const display = formula.closest('.katex-display')
    const sign = display ? '$$' : '$'
    ;(display ?? formula).replaceWith(`${sign}${formula.querySelector('annotation')?.textContent ?? formula.textContent}${sign}`)
  })
  content.querySelectorAll<HTMLElement>('.file-link[data-file-name]').forEach((file) => {
    const { fileName = '', filePathRaw } = file.dataset
    if (filePathRaw && file.textContent.startsWith(fileName))
      file.textContent = filePathRaw
  })
  content.querySelectorAll<HTMLElement>('.remote-picture').forEach(({ dataset }, index, pictures) => pictures[index]!.replaceWith(dataset.alt || dataset.picture!))
  content.querySelectorAll<HTMLElement>('pre, [data-code-content]').forEach(element => element.style.removeProperty('display'))
}

/** What is selected, with whole formulas. */
function selectedContent(selection: Selection): HTMLElement {
  const content = document.createElement('div')
  for (let index = 0; index < selection.rangeCount; index++) {
    const range = selection.getRangeAt(index).cloneRange()
    const formulaAt = (node: Node) => (node instanceof Element ? node : node.parentElement)?.closest('.katex')
    const [first, last] = [formulaAt(range.startContainer), formulaAt(range.endContainer)]
    if (first)
      range.setStartBefore(first)
    if (last)
      range.setEndAfter(last)
    content.append(range.cloneContents())
  }
  return content
}

export function copySelectedText(event: ClipboardEvent): void {
  const selection = getSelection()
  if (!event.clipboardData || event.defaultPrevented || !selection || selection.isCollapsed || event.target instanceof HTMLInputElement || event.target instanceof HTMLTextAreaElement)
    return
  const content = selectedContent(selection)
  if (!content.querySelector(SPECIAL))
    return
  makeReadable(content)
  // `innerText` has line breaks only where the element is laid out.
  content.className = 'prose copied-text fixed top-0 -left-full'
  document.body.append(content)
  // eslint-disable-next-line unicorn/prefer-dom-node-text-content
  event.clipboardData.setData('text/plain', content.innerText)
  content.remove()
  event.clipboardData.setData('text/html', content.innerHTML)
  event.preventDefault()
}

/** What a selection holds that reads differently from how it stands on the page. */
const SPECIAL = '.katex, .vorn-code-container, .file-link[data-file-name]'
const ADDED = '.shiki-pre-topbar, .vorn-code-collapsed-bar, button'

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

/** Copied text has formulas as their source, where the page has them twice, whole paths, and the code that is folded away. */
export function copySelectedText(event: ClipboardEvent): void {
  const selection = getSelection()
  if (!event.clipboardData || event.defaultPrevented || !selection || selection.isCollapsed || event.target instanceof HTMLInputElement || event.target instanceof HTMLTextAreaElement)
    return
  const content = selectedContent(selection)
  if (!content.querySelector(SPECIAL))
    return
  content.querySelectorAll(ADDED).forEach(element => element.remove())
  content.querySelectorAll('.katex').forEach((formula) => {
    const sign = formula.closest('.katex-display') ? '$$' : '$'
    formula.replaceWith(`${sign}${formula.querySelector('annotation')?.textContent ?? formula.textContent}${sign}`)
  })
  content.querySelectorAll<HTMLElement>('.file-link[data-file-name]').forEach(file => file.textContent = file.dataset.filePathRaw ?? file.textContent)
  content.querySelectorAll('pre, [data-code-content]').forEach(element => element.removeAttribute('style'))
  // Only what is laid out has its line breaks.
  content.className = 'prose fixed top-0 -left-full'
  document.body.append(content)
  // eslint-disable-next-line unicorn/prefer-dom-node-text-content
  event.clipboardData.setData('text/plain', content.innerText)
  content.remove()
  event.clipboardData.setData('text/html', content.innerHTML)
  event.preventDefault()
}

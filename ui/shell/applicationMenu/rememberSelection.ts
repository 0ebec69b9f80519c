/** Answers how to give the keyboard and the marked text back to where they are now. */
export function rememberSelection(): () => void {
  const element = document.activeElement as HTMLElement | null
  const selection = window.getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined
  const field = element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement ? element : undefined
  const [start, end] = [field?.selectionStart, field?.selectionEnd]
  return () => {
    element?.focus({ preventScroll: true })
    // Number and date fields have no positions.
    if (field && typeof start === 'number') {
      field.setSelectionRange(start, end ?? start)
    }
    else if (range && !field) {
      selection?.removeAllRanges()
      selection?.addRange(range)
    }
  }
}

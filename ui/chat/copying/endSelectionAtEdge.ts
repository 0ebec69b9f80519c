/**
 * Ends a selection that has left its list where the pointer was let go, as near as the list comes to it. Browsers select up to
 * what is under the pointer, in the order of the page: above a chat that is its beginning, and beside it another chat.
 */
export function endSelectionAtEdge({ button, clientX, clientY, target }: PointerEvent): void {
  const selection = getSelection()
  const anchor = selection?.anchorNode
  const list = (anchor instanceof Element ? anchor : anchor?.parentElement)?.closest('.overflow-y-thin')
  // Three clicks select up to the next paragraph, which may stand behind the list.
  if (!selection || !list?.firstElementChild || button !== 0 || [selection.focusNode, target as Node].some(node => list.contains(node)))
    return
  const { top, bottom } = list.getBoundingClientRect()
  const { left, right } = list.firstElementChild.getBoundingClientRect()
  const within = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most)
  // At the right the mini map covers the end of the text.
  const end = document.caretPositionFromPoint?.(within(clientX, left + 1, right - 6), within(clientY, top + 1, bottom - 1))
  if (end && list.contains(end.offsetNode))
    selection.extend(end.offsetNode, end.offset)
}

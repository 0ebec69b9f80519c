/** The up and down arrows, Home and End lead through the elements of a list; other keys are left alone. */
export function moveFocus(event: KeyboardEvent, selector: string): void {
  const stops = [...(event.currentTarget as HTMLElement).querySelectorAll<HTMLElement>(selector)]
  const index = stops.findIndex(stop => stop.contains(document.activeElement))
  const next = { ArrowDown: index + 1, ArrowUp: index - 1, Home: 0, End: stops.length - 1 }[event.key]
  if (next === undefined)
    return
  event.preventDefault()
  stops[next]?.focus()
}

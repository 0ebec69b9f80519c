const TEXT_FIELDS = 'input, textarea, [contenteditable=true]'

/** Whether files are held over a place, or dropped there, that does not take them. */
function isStray({ defaultPrevented, dataTransfer, target }: DragEvent): boolean {
  const types = dataTransfer?.types ?? []
  const isIn = (selector: string) => target instanceof Element && target.closest(selector) !== null
  if (defaultPrevented || !types.includes('Files') || isIn('input[type=file]'))
    return false
  // A picture of a web page comes as a file and as text: a text field takes its address.
  return !(isIn(TEXT_FIELDS) && types.some(type => type.startsWith('text/')))
}

/** Else the browser would open what is dropped beside its place in a window of its own. Listens last, so that all others have had their say. */
export function refuseStrayFiles(): void {
  for (const type of ['dragover', 'drop'] as const) {
    window.addEventListener(type, (event) => {
      if (!isStray(event))
        return
      event.preventDefault()
      event.dataTransfer!.dropEffect = 'none'
    })
  }
}

const FENCE = /^[\s>*+\-\d.)]*(`{3,}|~{3,})/

/** Changes a text line by line. Fenced code may also stand in lists and quotes, and ends with as many signs as it began with. */
export function changeLines(text: string, change: (line: string, isFenced: boolean, next?: string) => string): string {
  let fence: string | undefined
  return text.split('\n').map((line, index, lines) => {
    const marker = FENCE.exec(line)?.[1]
    const isFenced = Boolean(marker || fence)
    if (marker && (!fence || marker.startsWith(fence)))
      fence = fence ? undefined : marker
    return change(line, isFenced, lines[index + 1])
  }).join('\n')
}

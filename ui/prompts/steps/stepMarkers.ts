/** A piece of a composer's text that is sent by itself, or something to do between two pieces. */
export type StepSegment
  = | { type: 'm', content: string }
    | { type: 'c' | 'r' | 'cs' | 'css', repeat: number }

/** --m-- separates messages, the others do something `repeat` times: continue, regenerate, shield the context, shield it with a summary. */
const marker = /--(?:m|(css|cs|c|r)(\d*))--/

export function parseStepMarkers(text: string): StepSegment[] {
  const pieces = text.split(marker)
  return pieces.flatMap((piece, index): StepSegment[] => {
    // Each text is followed by two pieces: the marker's letters and its count.
    if (index % 3 === 0)
      return piece?.trim() ? [{ type: 'm', content: piece.trim() }] : []
    if (index % 3 === 1 && piece)
      return [{ type: piece as 'c' | 'r' | 'cs' | 'css', repeat: Number(pieces[index + 1] || 1) }]
    return []
  })
}

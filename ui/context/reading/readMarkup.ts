import { SaxesParser } from 'saxes'
import { UnreadableFile } from './unreadableFile.ts'

interface MarkupHandlers {
  open?: (name: string, attributes: Record<string, string>) => void
  close?: (name: string) => void
  text: (text: string) => void
  /** Elements to pass over, with all that they hold. */
  skipped?: ReadonlySet<string>
}

export function readMarkup(bytes: Uint8Array, { open, close, text, skipped }: MarkupHandlers): void {
  const parser = new SaxesParser({ xmlns: false })
  let skippedDepth = 0
  parser.on('opentag', ({ name, attributes }) => {
    if (skippedDepth > 0 || skipped?.has(name))
      skippedDepth++
    else
      open?.(name, attributes)
  })
  parser.on('closetag', ({ name }) => {
    if (skippedDepth > 0)
      skippedDepth--
    else
      close?.(name)
  })
  parser.on('text', piece => skippedDepth > 0 || text(piece))
  parser.on('error', (error) => {
    throw new UnreadableFile('damaged', { cause: error })
  })
  parser.write(new TextDecoder().decode(bytes)).close()
}

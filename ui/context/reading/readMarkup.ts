import { SaxesParser } from 'saxes'
import { UnreadableFile } from './unreadableFile.ts'

interface MarkupHandlers {
  open?: (name: string, attributes: Record<string, string>) => void
  close?: (name: string) => void
  text: (text: string) => void
}

export function readMarkup(bytes: Uint8Array, { open, close, text }: MarkupHandlers): void {
  const parser = new SaxesParser({ xmlns: false })
  parser.on('opentag', ({ name, attributes }) => open?.(name, attributes))
  parser.on('closetag', ({ name }) => close?.(name))
  parser.on('text', text)
  parser.on('error', (error) => {
    throw new UnreadableFile('damaged', { cause: error })
  })
  parser.write(new TextDecoder().decode(bytes)).close()
}

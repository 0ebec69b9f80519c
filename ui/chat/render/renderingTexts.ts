/** What the renderer itself writes between the words of a text. */
export const RENDERING_TEXTS = [
  'showCode',
  'showLanguageCode',
  'copyOnAltClick',
  'copyCode',
  'toggleCode',
  'diagram',
  'diagramError',
  'formulaError',
  'pictureFrom',
  'toolCall',
  'unknownTool',
  'unknownFeature',
  'unknownToolset',
  'inputs',
  'outputs',
  'source',
  'thinking',
  'reflection',
  'scratchpad',
  'toolResult',
] as const

type TextName = typeof RENDERING_TEXTS[number]
export type RenderingTexts = Record<TextName, string>

/** The renderer runs beside the page, where there is no catalogue: the texts come with each request. */
let texts: Partial<RenderingTexts> = {}

export function setRenderingTexts(next: RenderingTexts): void {
  texts = next
}

export function renderingText(name: TextName, values: Record<string, string> = {}): string {
  return (texts[name] ?? name).replace(/\{(\w+)\}/g, (_, value: string) => values[value] ?? '')
}

/*
 * Turns a tool call, carried as text in data attributes, into a hast card and a label. Input and
 * output are each parsed into a record, whose entries become fieldsets inside a titled panel. No
 * state is kept between calls, and JSON that cannot be used shows up as an error field or as no
 * panel.
 */
import type { Element } from 'hast'
import { tryParseJson } from '#ui/core/json.ts'
import { humanizeKey } from '#ui/core/texts/humanizeKey.ts'
import { element } from './codeBlockParts.ts'
import { renderingText } from './renderingTexts.ts'

type Attributes = ReadonlyMap<string, string>

/**
 * Arrays pass as well: `[5]` ends up as one field named "0" with the value 5.
 */
const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null

function readRecord(text: string | undefined, error: string): Record<string, unknown> | undefined {
  if (text === undefined)
    return
  const value = tryParseJson(text)
  // A null result puts the error where the fields would be. A bare number, string or boolean
  // yields undefined, hence no fields.
  return value === null ? { error } : isRecord(value) ? value : undefined
}

function buildField(name: string, value: unknown): Element {
  return element(
    'fieldset',
    { className: ['tool-call-field'] },
    element('legend', { className: ['tool-call-field-name'] }, name),
    element('span', { className: ['tool-call-value'] }, typeof value === 'string' ? value : JSON.stringify(value, null, 2) ?? ''),
  )
}

function buildPanel(title: string, fields: Element[]): Element[] {
  // Spread into the card, the empty array adds nothing, so no title stands without fields.
  return fields.length === 0
    ? []
    : [element('div', { className: ['tool-call-panel'] }, element('div', { className: ['tool-call-panel-title'] }, title), ...fields)]
}

/** A tool call that a reply tells of: the tool, what went in and what came out. */
export function buildToolCallCard(attributes: Attributes): { label: string, card: Element } {
  const tool = attributes.get('data-tool-name')
  const feature = attributes.get('data-tool-feature')
  const input = readRecord(attributes.get('data-tool-input'), 'Invalid input JSON format') ?? {}
  const output = readRecord(attributes.get('data-tool-output'), 'Invalid output JSON format')
  // `{"type":"text","text":"Done"}` gives a single field, "text" with "Done", and further keys are
  // not shown.
  const outputFields = output
    && ('text' in output ? [buildField(String(output.type ?? ''), output.text)] : Object.entries(output).map(([name, value]) => buildField(name, value)))

  const card = element(
    'div',
    { className: ['tool-call-card'] },
    element(
      'div',
      { className: ['tool-call-title'] },
      element('span', { className: ['tool-call-tool'] }, `${tool ?? renderingText('unknownTool')} / `),
      element('span', { className: ['tool-call-feature'] }, feature ?? renderingText('unknownFeature')),
      element('span', { className: ['tool-call-toolset'] }, attributes.get('data-toolset-name') ?? renderingText('unknownToolset')),
    ),
    ...buildPanel(renderingText('inputs'), Object.entries(input).map(([name, value]) => buildField(name, value))),
    ...buildPanel(renderingText('outputs'), outputFields ?? []),
  )
  const name = feature ?? tool
  // An empty feature does not fall back to the tool, but to the general label.
  return { label: name ? humanizeKey(name) : renderingText('toolCall'), card }
}

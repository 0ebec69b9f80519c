/*
 * Pins down how placeholders in double braces are parsed, collected, filled in and checked for
 * missing values. The cases go from a single placeholder to whole texts, including program code
 * that has double braces of its own. Several of them run one function's result through another, so
 * a change to the accepted names can show up in extraction and substitution alike.
 */
import { describe, expect, it } from 'vitest'
import { extractPromptVariables, nameByQuestion, parsePromptVariable, substitutePromptVariables, validatePromptVariableValues } from './promptVariables.ts'

describe('a placeholder', () => {
  // The fields that the plain text cases share; a case overrides what differs, such as "required"
  // for a trailing "!".
  const text = { type: 'text', required: false }
  it.each([
    ['name!', { ...text, name: 'name', required: true }],
    [' name ', { ...text, name: 'name' }],
    ['größe in m²', { ...text, name: 'größe_in_m_' }],
    ['Share in %', { ...text, name: 'Share_in_%' }],
    ['Share in €', { ...text, name: 'Share_in_€' }],
    ['tone:formal', { ...text, name: 'tone', defaultValue: 'formal' }],
    ['time!:12:30', { ...text, name: 'time', required: true, defaultValue: '12:30' }],
    ['loop.iteration!', { ...text, name: 'loop.iteration', required: true }],
    ['select', { ...text, name: 'select' }],
    ['select:a| b |c:z', { type: 'select', name: 'selection', required: false, options: ['a', 'b', 'c'], defaultValue: 'a' }],
    ['choice!:select:a|b|c:b', { type: 'select', name: 'choice', required: true, options: ['a', 'b', 'c'], defaultValue: 'b' }],
    ['number', { type: 'number', name: 'number', required: false, defaultValue: '0' }],
    ['number:-5-5', { type: 'number', name: 'number', required: false, min: -5, max: 5, defaultValue: '-5' }],
    ['rating:number:1-5', { type: 'number', name: 'rating', required: false, min: 1, max: 5, defaultValue: '1' }],
    ['rating:number:many:3', { type: 'number', name: 'rating', required: false, defaultValue: '3' }],
    ['clipboard:a:b', { type: 'clipboard', name: 'clipboard', required: false, defaultValue: 'a' }],
    ['attach:x:y.pdf', { type: 'attachment', name: 'attach_x_y.pdf', required: false, resourceId: 'x:y.pdf' }],
    ['convo:7', { type: 'conversation', name: 'convo_7', required: false, resourceId: '7' }],
    ['constructor:a', { ...text, name: 'constructor', defaultValue: 'a' }],
    ['  ', undefined],
  ])('{{%s}}', (inner, expected) => {
    // toEqual ignores keys that are undefined, so the cases need not list a missing minimum or
    // default.
    expect(parsePromptVariable(inner)).toEqual(expected)
  })
})

it('finds each variable once, required when any of its places is, and no placeholder without an end', () => {
  // "a" is optional at its first place and required at its third, so it comes out once, in first
  // position, as required. In "{{c {{d}}" only the inner placeholder is closed, so "c" is not
  // found.
  expect(extractPromptVariables('{{a}} {{b:1}} {{a!}} {{}} {{ }} {{c {{d}}').map(({ name, required }) => [name, required])).toEqual([['a', true], ['b', false], ['d', false]])
})

it('fills in values as they are, else defaults, else nothing', () => {
  const text = '{{a}}, {{tone:formal}}, {{b!}}, {{ }}, {{toString}}, {{open'
  // The value of "a" must come out literally: "$&" is not a replacement pattern here, and the
  // "{{b!}}" inside it is not filled in again. The blank value of "b" counts as none, so its
  // placeholder stays. "toString" stays too, since members that every object inherits are not
  // values.
  expect(substitutePromptVariables(text, { a: '$& {{b!}}', b: ' ' })).toBe('$& {{b!}}, formal, {{b!}}, {{ }}, {{toString}}, {{open')
  expect(substitutePromptVariables('{{tone:formal}}', { tone: 'kind' })).toBe('kind')
})

it('puts no reference to the user\'s variables together that nobody has written whole', () => {
  // A reference survives where it stands whole in the text or in one value, as with "{VORN_A}" and
  // "{VORN_B}". Where brace and name come from different pieces, a space after the brace breaks
  // it: "{VO" and "RN_KEY" become "{ VORN_KEY}".
  expect(substitutePromptVariables('{VORN_A} {{a}} {{{b:VORN_KEY}}} {VO{{c:RN_KEY}}} {{d}}VORN_KEY}', { a: '{VORN_B}', d: '{' })).toBe('{VORN_A} {VORN_B} { VORN_KEY} { VORN_KEY} { VORN_KEY}')
})

// Each row holds a text and what it becomes without values; equal strings mean that nothing in it
// may count as a placeholder.
it.each([
  ['<p style={{ color: \'red\', margin: 0 }}>{{ ok ? \'yes\' : \'no\' }}', '<p style={{ color: \'red\', margin: 0 }}>{{ ok ? \'yes\' : \'no\' }}'],
  ['{{ price | currency: "EUR" }} <b x={{"a-b":1}} y={{k:\'v\'}}>{{isOn ? a : b}}', '{{ price | currency: "EUR" }} <b x={{"a-b":1}} y={{k:\'v\'}}>{{isOn ? a : b}}'],
  ['{{.Names}} {{json .State}} {{range .items}}{{.name}}{{"\\n"}}{{end}}', '{{.Names}} {{json .State}} {{range .items}}{{.name}}{{"\\n"}}{{end}}'],
  ['{{ hashFiles(\'a.lock\') }} {{c1::Warsaw}}', '{{ hashFiles(\'a.lock\') }} {{c1::Warsaw}}'],
  ['lang={{language:en}}, {{For whom?:beginners}}, {{Who\'s there: you}}, {{choice:select:a|b:b}}', 'lang=en, beginners, you, b'],
])('leaves program code as it was written: %s', (text, expected) => {
  expect(substitutePromptVariables(text, {})).toBe(expected)
  // Extraction must agree with substitution: an unchanged text has no variables, and the one row
  // that changes has four.
  expect(extractPromptVariables(text)).toHaveLength(text === expected ? 0 : 4)
})

it('finds a choice of prices again under the name that it gets', () => {
  // Puts the generated name back between braces and extracts it, so both functions have to agree
  // on names with "$" and dots.
  expect(extractPromptVariables(`{{${nameByQuestion('select:$.50|$1')}}}`)).toMatchObject([{ options: ['$.50', '$1'] }])
})

it('misses required values only', () => {
  const variables = extractPromptVariables('{{a!}} {{b!:x}} {{c}}')
  // A blank does not count as a value, and "b" is missing despite its default "x". "c" is optional
  // and is not reported.
  expect(validatePromptVariableValues(variables, { a: ' ' })).toEqual({ valid: false, missing: ['a', 'b'] })
  expect(validatePromptVariableValues(variables, { a: '1', b: '2' })).toEqual({ valid: true, missing: [] })
})

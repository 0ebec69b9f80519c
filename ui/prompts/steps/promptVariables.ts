import { withoutHiddenReferences } from '#ui/data/environments/withoutEnvReferences.ts'

/** A placeholder such as {{topic!}}, {{tone:formal}}, {{choice:select:a|b:b}} or {{count:number:1-5:3}}. */
export interface PromptVariable {
  /** The value is kept under this name. */
  name: string
  type: PromptVariableType
  required: boolean
  defaultValue?: string
  /** The choices of a select. */
  options?: string[]
  /** The range of a number. */
  min?: number
  max?: number
  /** The name of an attachment, conversation or split. */
  resourceId?: string
}

export type PromptVariableType = 'text' | 'select' | 'number' | 'clipboard' | 'attachment' | 'conversation' | 'split'

export type PromptVariableValues = Record<string, string>

/** A pair of braces with no brace inside. */
const placeholder = /\{\{([^{}]+)\}\}/g

/** Letters of any script, digits, "_", "-", ".", "%" and signs of currencies stay; the same text always gives the same name. */
export const toVariableName = (text: string): string => text.trim().replace(/[^\p{L}\p{M}\p{Nd}\p{Sc}%_.-]/gu, '_') || '_'

/** Newsletter programs fill in {{contact.FIRSTNAME}} by themselves: left empty by the user, it stays for them. {{Max. words}} is a question. */
export const isFieldOfNewsletter = (placeholder: string): boolean => /^\{\{\s*[a-z]\w*\.\w+\s*\}\}$/i.test(placeholder)

/** Filled by the loops of a turnstile, never by the user. */
const isLoopCounter = ({ name }: { name: string }): boolean => name.endsWith('.iteration')

const RESOURCES = {
  attach: { type: 'attachment', prefix: 'attach_' },
  convo: { type: 'conversation', prefix: 'convo_' },
  split: { type: 'split', prefix: 'split_' },
} as const

function selectOf(options = '', wanted = ''): Pick<PromptVariable, 'type' | 'options' | 'defaultValue'> {
  const list = options.split('|').map(option => option.trim()).filter(Boolean)
  return { type: 'select', options: list, defaultValue: list.includes(wanted.trim()) ? wanted.trim() : list[0] }
}

function numberOf(range = '', wanted = ''): Pick<PromptVariable, 'type' | 'min' | 'max' | 'defaultValue'> {
  const [, min, max] = /^\s*(-?\d+(?:\.\d+)?)\s*-\s*(-?\d+(?:\.\d+)?)\s*$/.exec(range) ?? []
  return { type: 'number', ...(min && max && { min: Number(min), max: Number(max) }), defaultValue: wanted.trim() || String(Number(min ?? 0)) }
}

/** Reads what stands between the braces; nothing when that is blank. */
export function parsePromptVariable(inner: string): PromptVariable | undefined {
  const text = inner.trim()
  if (!text)
    return undefined
  const [first = '', ...rest] = text.split(':')
  const afterFirst = rest.join(':').trim()
  const isAlone = rest.length === 0

  if (first === 'clipboard')
    return { name: 'clipboard', type: 'clipboard', required: false, defaultValue: rest[0]?.trim() || undefined }
  if (first === 'number')
    return { name: 'number', required: false, ...numberOf(rest[0], rest[1]) }
  if (first === 'select' && !isAlone)
    return { name: 'selection', required: false, ...selectOf(rest[0], rest[1]) }
  if (Object.hasOwn(RESOURCES, first) && !isAlone) {
    const { type, prefix } = RESOURCES[first as keyof typeof RESOURCES]
    return { name: prefix + toVariableName(afterFirst), type, required: false, resourceId: afterFirst }
  }

  const marked = first.trim()
  const required = marked.endsWith('!')
  const named = { name: toVariableName(required ? marked.slice(0, -1) : marked), required }
  if (rest[0] === 'select' && rest.length > 1)
    return { ...named, ...selectOf(rest[1], rest[2]) }
  if (rest[0] === 'number')
    return { ...named, ...numberOf(rest[1], rest[2]) }
  return { ...named, type: 'text', defaultValue: afterFirst || undefined }
}

/** What stands between the braces; a choice or a range without a name gets one that says what it asks, as formal_casual:select:formal|casual. */
export function nameByQuestion(inner: string): string {
  const { options = [], min, max } = (/^\s*(?:select|number):/.test(inner) && parsePromptVariable(inner)) || {}
  const question = min === undefined ? options.join('_') : `number_${min}-${max}`
  // With a "$", it could be taken for program code.
  return question ? `${toVariableName(question).replaceAll('$', '_')}:${inner.trim()}` : inner
}

/** How the commands of docker, kubectl and Helm write: {{.Names}}, {{if eq .a "b"}}, {{"\n"}}. A question may begin with ".NET version". */
const COMMAND_CODE = /^-?\s*\(*(?:(?:(?:else if|if|range|with|not|and|or|eq|ne|len|index|json|join|printf|include|template|toYaml|default|quote)\s+\(*)+(?:[."]|\$[a-z])|(?:\$(?:[a-z]\w*)?)?\.(?!\.|\w+ \p{L})|"(?:\\|\P{L}*"))/u
/** "from {{start}} to {{end}}" is a person's own, unless such a block begins in the same text. */
const BLOCK_BEGINS = /^-?\s*(?:if|range|with)\s/
const INSIDE_BLOCK = /^-?\s*(?:(?:else|end)\s*-?$|\$[a-z])/
/** Calls and lookups: {{ hashFiles('a.lock') }}, {{ env["HOME"] }}. "{{name(s)}}" is a question. */
const CALL = /[\w$][([]['"`)]/
/** Programs for flashcards hide a word so: {{c1::Warsaw}}. */
const FLASHCARD = /^c\d+::/

/** Program code has such braces too, as in style={{ color: 'red' }} or {{ ok ? 'yes' : 'no' }}. A question may have an apostrophe and end with "?". */
function isCode(inner: string, before: string): boolean {
  const isOfGitHub = before.endsWith('$') && /^\s+\w+[.(]/.test(inner)
  if (isOfGitHub || [COMMAND_CODE, CALL, FLASHCARD].some(form => form.test(inner)))
    return true
  const [name = '', ...rest] = inner.split(':')
  if (rest.length === 0)
    return false
  return /["`|]|\?.*\S|(?<!\p{L})'|'(?!\p{L})/su.test(name) || (before.endsWith('=') && /^[\s'"`]/.test(rest[0]!))
}

/** A piece of a text: as it is, or a placeholder with its variable. */
interface PromptPiece { text: string, variable?: PromptVariable }

/** How a prompt reads where one only chooses it: "Plan [days] days in [place]". */
export function withNamedPlaceholders(text: string): string {
  return splitAtPlaceholders(text)
    .map(({ text: piece, variable }) => variable ? `[${variable.resourceId ?? variable.name.replaceAll('_', ' ')}]` : piece)
    .join('')
}

export function splitAtPlaceholders(text: string): PromptPiece[] {
  const unnamed: Record<string, string[]> = { selection: [], number: [] }
  /** Choices and numbers without a name of their own share one as long as they ask the same. */
  function named(variable: PromptVariable | undefined): PromptVariable | undefined {
    const known = variable && variable.type !== 'text' ? unnamed[variable.name] : undefined
    if (!variable || !known)
      return variable
    const asked = JSON.stringify([variable.options, variable.min, variable.max])
    const place = known.includes(asked) ? known.indexOf(asked) : known.push(asked) - 1
    return place === 0 ? variable : { ...variable, name: `${variable.name}_${place + 1}` }
  }
  // Texts and what stands between braces take turns.
  const pieces = text.split(placeholder)
  const hasBlocks = pieces.some((piece, index) => index % 2 === 1 && BLOCK_BEGINS.test(piece) && COMMAND_CODE.test(piece))
  return pieces.map((piece, index) => {
    if (index % 2 === 0)
      return { text: piece }
    const isLeft = isCode(piece, pieces[index - 1]!) || (hasBlocks && INSIDE_BLOCK.test(piece))
    return { text: `{{${piece}}}`, variable: isLeft ? undefined : named(parsePromptVariable(piece)) }
  })
}

/** The variables of a text in the order in which they first appear. One that appears twice is required when either is. */
export function extractPromptVariables(text: string): PromptVariable[] {
  const found = new Map<string, PromptVariable>()
  for (const { variable } of splitAtPlaceholders(text)) {
    const known = variable && found.get(variable.name)
    if (known)
      known.required ||= variable.required
    else if (variable)
      found.set(variable.name, variable)
  }
  return [...found.values()]
}

/** The variables that the user is asked for. */
export const askedPromptVariables = (text: string): PromptVariable[] => extractPromptVariables(text).filter(variable => !isLoopCounter(variable))

/** The steps of a turnstile share their values by name: what is none of a field's choices was meant for another. */
function valueOf({ name, options }: PromptVariable, values: Readonly<PromptVariableValues>): string | undefined {
  // Read first, so that a form notices when the value changes.
  const value = values[name]
  return Object.hasOwn(values, name) && value?.trim() && (!options?.length || options.includes(value.trim())) ? value : undefined
}

/** Puts in the values. A placeholder without a value becomes its default, else it stays as written; one that was left empty on purpose is removed. */
export function substitutePromptVariables(
  text: string,
  values: Readonly<PromptVariableValues>,
  isLeftEmpty: (variable: PromptVariable, placeholder: string) => boolean = () => false,
): string {
  const pieces = splitAtPlaceholders(text).map(({ text: piece, variable }) => {
    if (!variable)
      return piece
    return valueOf(variable, values) ?? (isLeftEmpty(variable, piece) ? '' : variable.defaultValue ?? piece)
  })
  return withoutHiddenReferences(pieces.join(''), pieces)
}

export function validatePromptVariableValues(
  variables: readonly PromptVariable[],
  values: Readonly<PromptVariableValues>,
): { valid: boolean, missing: string[] } {
  const missing = variables.filter(variable => variable.required && valueOf(variable, values) === undefined).map(({ name }) => name)
  return { valid: missing.length === 0, missing }
}

/** Fills a text as its form shows it. A field in which nobody wrote was left empty: its placeholder goes, if its name is among the prompt's `own`. That of a required value stays. */
export function fillPromptVariables(text: string, values: Readonly<PromptVariableValues>, own: readonly string[]): string {
  const { missing } = validatePromptVariableValues(extractPromptVariables(text), values)
  return substitutePromptVariables(text, values, ({ name }, placeholder) => own.includes(name) && !missing.includes(name) && !isFieldOfNewsletter(placeholder))
}

/** What a form begins with. */
export function defaultPromptVariableValues(variables: readonly PromptVariable[]): PromptVariableValues {
  return Object.fromEntries(variables.flatMap(({ name, defaultValue }) => defaultValue === undefined ? [] : [[name, defaultValue]]))
}

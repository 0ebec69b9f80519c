import { isMacPlatform } from '../desktop.ts'
import { latinKey } from './keyBinding.ts'

type TextField = HTMLTextAreaElement | HTMLInputElement
type Direction = 'undo' | 'redo'
interface Change { at: number, removed: string, added: string }

interface FieldHistory {
  /** What the field held at its last input. When it holds something else, the program has put another text there. */
  text: string
  /** Each change with the selection before it. */
  done: (Change & { marked: [number, number] })[]
  undone: FieldHistory['done']
  marked: [number, number]
  /** When somebody typed last; what follows at once belongs to the same step. */
  typedAt: number
  /** The type of the last input. */
  inputType: string
}

/** Who pauses longer begins a new step. */
const PAUSE_MS = 1000
const TYPING = ['insertText', 'deleteContentBackward', 'deleteContentForward']

const histories = new WeakMap<TextField, FieldHistory>()
let isStepping = false

/** Numbers and addresses have no caret that a page could set. They keep the browser's undo. */
export function isTextField(target: EventTarget | null): target is TextField {
  return target instanceof HTMLTextAreaElement || (target instanceof HTMLInputElement && target.selectionStart !== null)
}

/** Call this before each change. When the field holds another text than after its last input, its history begins without steps. */
export function prepare(field: TextField): FieldHistory {
  const known = histories.get(field)
  const history = known?.text === field.value
    ? known
    : { text: field.value, done: [], undone: [], marked: [0, 0], typedAt: 0, inputType: '' } satisfies FieldHistory
  history.marked = [field.selectionStart!, field.selectionEnd!]
  histories.set(field, history)
  return history
}

/** A slice alone would keep the whole text in memory that it comes from. */
const copyPart = (text: string, from: number, to: number): string => ` ${text.slice(from, to)}`.slice(1)

function findChange(before: string, after: string): Change {
  const shorter = Math.min(before.length, after.length)
  let at = 0
  while (at < shorter && before[at] === after[at])
    at++
  let end = 0
  while (end < shorter - at && before[before.length - 1 - end] === after[after.length - 1 - end])
    end++
  return { at, removed: copyPart(before, at, before.length - end), added: copyPart(after, at, after.length - end) }
}

/** Two changes of the same place as one; nothing when they lie apart. */
function join(first: Change, second: Change): Change | undefined {
  const from = second.at - first.at
  const to = from + second.removed.length
  if (from > first.added.length || to < 0)
    return undefined
  return {
    at: Math.min(first.at, second.at),
    removed: second.removed.slice(0, Math.max(0, -from)) + first.removed + second.removed.slice(second.removed.length - Math.max(0, to - first.added.length)),
    added: first.added.slice(0, Math.max(0, from)) + second.added + first.added.slice(Math.max(0, to)),
  }
}

function record(field: TextField, inputType: string): void {
  const history = histories.get(field) ?? prepare(field)
  const before = history.text
  const change = findChange(before, field.value)
  const isTyped = TYPING.includes(inputType)
  // Text that is dragged within the field is first deleted and then inserted: one undo takes it back to its place.
  const isMoved = inputType === 'insertFromDrop' && history.inputType === 'deleteByDrag'
  Object.assign(history, { text: field.value, inputType })
  if (isStepping || !(change.removed || change.added))
    return
  const last = history.done.at(-1)
  // No step takes away what it has written itself: nothing could bring that back.
  const goesOn = isTyped && Date.now() - history.typedAt < PAUSE_MS && !(last?.added && change.removed)
  let joined = last && goesOn ? join(last, change) : undefined
  if (last && isMoved)
    joined = findChange(before.slice(0, last.at) + last.removed + before.slice(last.at + last.added.length), field.value)
  if (joined)
    history.done.pop()
  const step = { ...joined ?? change, marked: joined ? last!.marked : history.marked }
  // Text that was removed and written again makes no step.
  if (step.removed !== step.added)
    history.done.push(step)
  history.undone = []
  history.typedAt = isTyped ? Date.now() : 0
}

/** Inserts HTML: a long plain text would freeze the page, as each of its lines is then an event of its own. */
const writeOverSelection = (text: string) => document.execCommand(text ? 'insertHTML' : 'delete', false, text.replaceAll('&', '&amp;').replaceAll('<', '&lt;'))

/** Uses the browser's own commands: their text counts as typed, also for a field that tells of its changes only when it is left. */
function replace(field: TextField, { at, removed, added }: Change): void {
  const text = field.value.slice(0, at) + added + field.value.slice(at + removed.length)
  field.focus()
  field.setSelectionRange(at, at + removed.length)
  if (document.activeElement === field)
    writeOverSelection(added)
  if (field.value !== text) {
    field.value = text
    field.dispatchEvent(new InputEvent('input', { bubbles: true }))
  }
  field.setSelectionRange(at + added.length, at + added.length)
}

/** Writes another text for the user, who can undo it. */
export function replaceText(field: TextField, text: string): void {
  prepare(field)
  if (field.value || text)
    replace(field, { at: 0, removed: field.value, added: text })
}

/** Call this for the field that has the focus. It takes as much of the text as of a pasted one. */
export function insertAtCaret(field: TextField, text: string): void {
  prepare(field)
  writeOverSelection(text)
}

/** Answers false for a field that has a history of its own. */
export function stepThroughHistory(field: EventTarget | null, direction: Direction): boolean {
  if (!isTextField(field))
    return false
  const { done, undone } = prepare(field)
  const [from, to] = direction === 'undo' ? [done, undone] : [undone, done]
  const step = field.readOnly || field.disabled ? undefined : from.pop()
  if (!step)
    return true
  to.push(step)
  isStepping = true
  replace(field, direction === 'undo' ? { at: step.at, removed: step.added, added: step.removed } : step)
  isStepping = false
  if (direction === 'undo')
    field.setSelectionRange(...step.marked)
  histories.get(field)!.typedAt = 0
  return true
}

function directionOf(event: KeyboardEvent): Direction | undefined {
  const isCommand = isMacPlatform ? event.metaKey && !event.ctrlKey : event.ctrlKey && !event.metaKey
  const key = isCommand && !event.altKey ? latinKey(event).toLowerCase() : ''
  if (key === 'z')
    return event.shiftKey ? 'redo' : 'undo'
  return key === 'y' && !isMacPlatform ? 'redo' : undefined
}

/**
 * Text fields undo by a history of the program's own. The browser's goes by positions, even after the
 * program has put another text there, and in Chromium it cannot redo what was written into an emptied field.
 */
export function keepFieldHistories(): void {
  const listen = <Type extends 'beforeinput' | 'input' | 'compositionstart' | 'compositionend'>(type: Type, listener: (event: WindowEventMap[Type]) => void) =>
    window.addEventListener(type, listener, { capture: true })
  listen('beforeinput', (event) => {
    if (event.isComposing || !isTextField(event.target))
      return
    if (!event.inputType.startsWith('history'))
      return void prepare(event.target)
    // Undo or redo from the browser's own menu.
    event.preventDefault()
    stepThroughHistory(event.target, event.inputType === 'historyUndo' ? 'undo' : 'redo')
  })
  listen('input', event => !(event as InputEvent).isComposing && isTextField(event.target) && record(event.target, (event as InputEvent).inputType))
  // A word that an input method puts together counts once it is done.
  listen('compositionstart', ({ target }) => isTextField(target) && prepare(target))
  listen('compositionend', ({ target }) => isTextField(target) && record(target, 'insertText'))
  window.addEventListener('keydown', (event) => {
    // An input method takes the keys for itself while it puts a word together.
    const direction = event.defaultPrevented || event.isComposing ? undefined : directionOf(event)
    if (direction && stepThroughHistory(event.target, direction))
      event.preventDefault()
  })
}

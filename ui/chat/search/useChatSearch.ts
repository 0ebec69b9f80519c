import type { MessageNode } from '../tree/messageNode.ts'
import { promiseTimeout, watchDebounced } from '@vueuse/core'
import { computed, nextTick, onScopeDispose, reactive, ref, shallowRef, toRaw, watch } from 'vue'
import { searchBesidePage } from '#ui/core/background/searchBesidePage.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { approachMessage, findDrawnMessage, untilTouched } from '../messages/branches/scrollToMessage.ts'
import { readableMarkdown } from '../messages/content/messageTexts.ts'
import { drawnTexts, HIGHLIGHT, highlightMatch, removeHighlight, revealHighlight, scrollHighlightIntoView } from './highlightMatch.ts'
import { createSearchPattern, findMatches, readableText } from './searchPattern.ts'

/** After so long the search lets the page draw and answer. */
const WORK_AT_ONCE_MS = 12
const RETRY_MS = [60, 60, 60, 60]
const LATER_RETRY_MS = 140
const ATTEMPTS = 13
const SETTLING_MS = 50
const SETTLING_TURNS = 20

/** Faster than a timer, which would wait for four milliseconds each time. */
function nextTurn() {
  return new Promise<void>((resolve) => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => resolve()
    port2.postMessage(undefined)
  })
}

/** The messages' texts, so that they are not read again with each letter of the query. */
const texts = new Map<string, { markdown: string, text: string }>()
function textOf(message: MessageNode): string {
  const markdown = getMessageContentText(message.content)
  const known = texts.get(message.id)
  if (known?.markdown === markdown)
    return known.text
  const text = readableText(readableMarkdown(message))
  texts.set(message.id, { markdown, text })
  return text
}

/** Looks through the messages of a split and marks one match after the other. */
export function useChatSearch(messages: () => readonly MessageNode[]) {
  const query = ref('')
  const options = reactive({ matchCase: false, wholeWords: false, regex: false })
  const typed = computed(() => createSearchPattern(query.value, options))
  /** Follows `typed` once an expression has got through all texts in time. */
  const pattern = shallowRef<RegExp>()
  const isBroken = ref(false)
  const matches = ref<{ messageId: string, occurrence: number }[]>([])
  const currentIndex = ref(-1)
  const current = computed(() => matches.value[currentIndex.value])
  let counts = 0
  let searches = 0
  let answered = 0
  let isClosed = false
  /** With "Regex", the texts that the expression got through in time, by their messages' ids. It runs on no others: a reply that has grown since could stop the page for good. */
  let tried: Map<string, string> | undefined
  /** Whether the expression gets through a drawn text in time. Between the cells of a drawn table stand no signs, so the written text alone does not tell. */
  const triedDrawn = new Map<string, boolean>()
  let highlightedId: string | undefined
  /** All marks of the current match: it may have several. */
  let marks: readonly Element[] = []
  let shownMatches = 0
  let pending: ReturnType<typeof setTimeout> | undefined

  const elementOf = (id: string | undefined) => id ? document.getElementById(`message-${id}`) : null

  function isQuick(pattern: RegExp, texts: string[]): Promise<boolean> {
    return searchBesidePage({ texts, pattern }, () => new Error('The expression takes too long')).then(() => true, () => false)
  }

  /** Answers false until a worker has tried the expression on the drawn message. Then the match is marked. */
  function isDrawnTried(message: Element): boolean {
    const expression = pattern.value!
    const texts = drawnTexts(message)
    const key = JSON.stringify(texts)
    if (!triedDrawn.has(key)) {
      triedDrawn.set(key, false)
      void isQuick(expression, texts).then((isUsable) => {
        if (isClosed || expression !== pattern.value)
          return
        triedDrawn.set(key, isUsable)
        if (isUsable)
          return current.value?.messageId === highlightedId ? markAgain() : highlight()
        pattern.value = undefined
        isBroken.value = true
        // A search that is under way would bring the expression back.
        answered = ++searches
        void count(false)
      })
    }
    return triedDrawn.get(key)!
  }

  const mayMark = (message: Element, id: string) => !tried || (messages().some(message => message.id === id && textOf(toRaw(message)) === tried!.get(id)) && isDrawnTried(message))

  function mark(message: Element, { messageId, occurrence }: { messageId: string, occurrence: number }): HTMLElement | undefined {
    if (!mayMark(message, messageId))
      return undefined
    const first = highlightMatch(message, pattern.value!, occurrence)
    marks = [...message.querySelectorAll(HIGHLIGHT)]
    return first
  }

  /** Marks the match again, without scrolling, when its text was rendered anew or got its colours. */
  function markAgain(): void {
    const message = elementOf(current.value?.messageId)
    if (message && pattern.value && !(marks.length > 0 && marks.every(piece => message.contains(piece))) && mark(message, current.value!))
      highlightedId = current.value!.messageId
  }
  const changes = new MutationObserver(markAgain)

  function clearHighlight(): void {
    clearTimeout(pending)
    changes.disconnect()
    removeHighlight(elementOf(highlightedId))
    highlightedId = undefined
  }

  /** Messages around the match take their real heights only now, and would push it out of sight. */
  async function keepInView(list: Element | null): Promise<void> {
    const own = ++shownMatches
    const touched = list && untilTouched(list)
    for (let turn = 0; turn < SETTLING_TURNS; turn++) {
      const [first] = marks
      if (own !== shownMatches || touched?.aborted)
        return
      if (first?.isConnected)
        scrollHighlightIntoView(first as HTMLElement)
      await promiseTimeout(SETTLING_MS)
    }
  }

  /** Marks the current match, in several attempts: a message far away is drawn only once the list has scrolled to it. */
  function highlight(attempt = 0): void {
    const target = current.value
    clearTimeout(pending)
    if (!target || !pattern.value || attempt >= ATTEMPTS)
      return
    if (attempt === 0 && target.messageId !== highlightedId)
      clearHighlight()
    // Scrolls again at each attempt, as messages that are drawn on the way move this one. While it is edited, it has no text.
    if (attempt === 0 ? !elementOf(target.messageId)?.querySelector('.prose') : !findDrawnMessage(target.messageId))
      approachMessage(target.messageId)
    pending = setTimeout(() => {
      const message = elementOf(target.messageId)
      const marked = message && mark(message, target)
      if (!marked)
        return highlight(attempt + 1)
      highlightedId = target.messageId
      changes.observe(message, { childList: true, subtree: true })
      revealHighlight(marked)
      void nextTick(() => keepInView(marked.closest('.overflow-y-thin')))
    }, RETRY_MS[attempt] ?? LATER_RETRY_MS)
  }

  async function count(isNewSearch: boolean): Promise<void> {
    const number = ++counts
    const before = current.value
    const found: typeof matches.value = []
    if (pattern.value) {
      let start = performance.now()
      for (const message of messages()) {
        const { id } = message
        // Pushed one by one: a pasted log may have more matches than a call takes arguments.
        findMatches(tried ? tried.get(id) ?? '' : textOf(toRaw(message)), pattern.value).forEach((_, occurrence) => found.push({ messageId: id, occurrence }))
        if (performance.now() - start < WORK_AT_ONCE_MS)
          continue
        await nextTurn()
        if (number !== counts)
          return
        start = performance.now()
      }
    }
    const kept = found.findIndex(({ messageId, occurrence }) => messageId === before?.messageId && occurrence === before.occurrence)
    matches.value = found
    currentIndex.value = kept >= 0 ? kept : currentIndex.value >= 0 && currentIndex.value < found.length ? currentIndex.value : found.length > 0 ? 0 : -1
    if (found.length === 0)
      clearHighlight()
    else if (isNewSearch || kept < 0)
      highlight()
    else if (tried)
      markAgain()
  }

  async function search(isNewSearch: boolean): Promise<void> {
    const wanted = typed.value
    const number = ++searches
    const texts = wanted && options.regex ? new Map(messages().map(message => [message.id, textOf(toRaw(message))])) : undefined
    const isUsable = wanted && (!texts || await isQuick(wanted, [...texts.values()]))
    if (wanted !== typed.value || isClosed || number < answered)
      return
    answered = number
    tried = texts
    if (wanted !== pattern.value)
      triedDrawn.clear()
    pattern.value = isUsable ? wanted : undefined
    isBroken.value = query.value !== '' && !isUsable
    await count(isNewSearch)
  }

  function step(by: number): void {
    if (matches.value.length === 0)
      return
    currentIndex.value = (currentIndex.value + by + matches.value.length) % matches.value.length
    highlight()
  }

  // `typed` alone does not tell an expression that does not compile from an empty query.
  watch([query, typed], () => search(true))
  // A reply grows many times a second, also while an expression is tried for the first time.
  watchDebounced(() => [options.regex && pattern.value, ...messages().map(({ content }) => content)], () => pattern.value && search(false), { debounce: 200, maxWait: 1000 })
  onScopeDispose(() => {
    isClosed = true
    clearHighlight()
    texts.clear()
  })

  return { query, options, matches, currentIndex, isBroken, next: () => step(1), previous: () => step(-1) }
}

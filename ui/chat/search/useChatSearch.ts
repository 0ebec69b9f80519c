import type { MessageNode } from '../tree/messageNode.ts'
import type { Match } from './useMatchMarks.ts'
import { watchDebounced } from '@vueuse/core'
import { computed, onScopeDispose, reactive, ref, shallowRef, toRaw, watch } from 'vue'
import { searchBesidePage } from '#ui/core/background/searchBesidePage.ts'
import { USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { readableMarkdown } from '../messages/content/messageTexts.ts'
import { drawnTexts } from './highlightMatch.ts'
import { createSearchPattern, findMatches, readableText } from './searchPattern.ts'
import { useMatchMarks } from './useMatchMarks.ts'

/** After so long the search lets the page draw and answer. */
const WORK_AT_ONCE_MS = 12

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
  const text = readableText(readableMarkdown(message), message.role === USER_ROLE)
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
  const matches = ref<Match[]>([])
  const currentIndex = ref(-1)
  const current = computed(() => matches.value[currentIndex.value])
  /** A count pauses to let the page draw. It ends when a later one has begun. */
  let counts = 0
  let searches = 0
  /** The latest search that has come to its end: what an earlier one finds after that no longer counts. */
  let answered = 0
  let isClosed = false
  /** With "Regex", the texts that the expression got through in time, by their messages' ids. It runs on no others: a reply that has grown since could stop the page for good. */
  let tried: Map<string, string> | undefined
  /** Whether the expression gets through a drawn text in time. Between the cells of a drawn table stand no signs, so the written text alone does not tell. */
  const triedDrawn = new Map<string, boolean>()

  function isQuick(pattern: RegExp, texts: string[]): Promise<boolean> {
    return searchBesidePage({ texts, pattern }, () => new Error('The expression takes too long')).then(() => true, () => false)
  }

  /** Answers false until a worker has tried the expression on the drawn message. Then the match is marked. */
  function isDrawnTried(message: Element, retry: () => void): boolean {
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
          return retry()
        pattern.value = undefined
        isBroken.value = true
        // A search that is under way would bring the expression back.
        answered = ++searches
        void count(false)
      })
    }
    return triedDrawn.get(key)!
  }

  const mayMark = (message: Element, id: string, retry: () => void) =>
    !tried || (messages().some(message => message.id === id && textOf(toRaw(message)) === tried!.get(id)) && isDrawnTried(message, retry))
  const { highlight, markAgain, clear } = useMatchMarks(current, pattern, mayMark)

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
      clear()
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
  watchDebounced(() => [options.regex && pattern.value, ...messages().map(({ content }) => content)], () => pattern.value && search(false), {
    debounce: 200,
    maxWait: 1000,
  })
  onScopeDispose(() => {
    isClosed = true
    texts.clear()
  })

  return { query, options, matches, currentIndex, isBroken, next: () => step(1), previous: () => step(-1) }
}

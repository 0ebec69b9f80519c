/*
 * Marks mentions through the CSS highlight registry, which leaves the message's DOM as it is, so
 * colouring does not set off the observer again. All messages share one highlight under one name;
 * each call keeps a list of its own ranges in it, to take back those alone.
 */
import type { PersonaRow } from '#ui/data/schema/schema.ts'
import { findCrewMentions } from '#ui/data/personas/crewMentions.ts'

const NAME = 'crew-mention'

/** Colours "@Name" in what a user wrote, and again whenever the message is drawn anew. Answers how to stop it. */
export function colorMentions(message: Element, personas: readonly PersonaRow[]): () => void {
  const members = personas.map(persona => ({ personaId: persona.id, persona }))
  const highlight = CSS.highlights.get(NAME) ?? new Highlight()
  CSS.highlights.set(NAME, highlight)
  let ranges: AbstractRange[] = []
  const clear = () => ranges.forEach(range => highlight.delete(range))

  function color(): void {
    clear()
    ranges = []
    const text = message.querySelector('.user-text')
    if (!text)
      return
    const nodes = document.createTreeWalker(text, NodeFilter.SHOW_TEXT, node => node.parentElement?.closest('code, pre, a') ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT)
    while (nodes.nextNode()) {
      const node = nodes.currentNode as Text
      // Static ranges do not follow later edits, which is why a change in the message clears them
      // and searches the text again.
      ranges.push(...findCrewMentions(node.data, members).map(({ start, end }) => new StaticRange({ startContainer: node, startOffset: start, endContainer: node, endOffset: end })))
    }
    ranges.forEach(range => highlight.add(range))
  }
  color()
  const observer = new MutationObserver(color)
  observer.observe(message, { childList: true, subtree: true, characterData: true })
  return () => {
    observer.disconnect()
    clear()
  }
}

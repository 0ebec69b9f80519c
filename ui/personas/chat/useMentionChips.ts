/*
 * Replaces typed mentions in a message by chip elements and gives the list of those in place, with
 * the spot for a face in each. A watcher draws them for the current message and personas, and an
 * observer draws again when the message changes. The watcher's cleanup puts the typed text back
 * before the next round.
 */
import type { PersonaRow } from '#ui/data/schema/schema.ts'
import { shallowRef, watch } from 'vue'
import { findCrewMentions } from '#ui/data/personas/crewMentions.ts'

interface MentionChip { persona: PersonaRow, /** The place of the persona's face. */ face: HTMLElement, element: HTMLElement, typed: string }

/** Reads as "@Name", also when it is copied; on the screen, the face replaces the "@". */
function createChip(persona: PersonaRow, typed: string): MentionChip {
  const element = document.createElement('span')
  element.className = 'vorn-crew-mention rounded-full bg-accented py-px pe-2 whitespace-nowrap'
  element.innerHTML = '<span class="vorn-crew-mention-avatar me-1 inline-block align-middle"></span><span class="text-[0px]">@</span><span class="vorn-crew-mention-label"></span>'
  element.lastElementChild!.textContent = persona.name.trim()
  return { persona, face: element.firstElementChild as HTMLElement, element, typed }
}

/** Puts a chip in the place of each "@Name" in what a user wrote, and again whenever the message is drawn anew. Code and links stay as they are. */
export function useMentionChips(message: () => Element | null | undefined, personas: () => readonly PersonaRow[]) {
  const chips = shallowRef<MentionChip[]>([])

  function place(text: Element): void {
    const members = personas().map(persona => ({ personaId: persona.id, persona }))
    const walker = document.createTreeWalker(
      text,
      NodeFilter.SHOW_TEXT,
      node => node.parentElement?.closest('code, pre, a, .vorn-crew-mention') ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT,
    )
    // Collected before any change, since splitting and replacing nodes would disturb the walk.
    const nodes: Text[] = []
    while (walker.nextNode())
      nodes.push(walker.currentNode as Text)
    const added = nodes.flatMap(node => findCrewMentions(node.data, members).reverse().map(({ personaId, start, end }) => {
      node.splitText(end)
      const typed = node.splitText(start)
      const chip = createChip(members.find(member => member.personaId === personaId)!.persona, typed.data)
      typed.replaceWith(chip.element)
      return chip
    }))
    const present = chips.value.filter(({ element }) => element.isConnected)
    if (added.length > 0 || present.length < chips.value.length)
      chips.value = [...present, ...added]
  }

  function remove(): void {
    for (const { element, typed } of chips.value) {
      // Noted first, as a replaced element has no parent. Normalizing joins the pieces that
      // splitting left, so a later search sees the text in one node again.
      const parent = element.parentNode
      element.replaceWith(typed)
      parent?.normalize()
    }
    chips.value = []
  }

  watch([message, personas], ([message], _, onCleanup) => {
    const draw = () => message?.querySelectorAll('.user-text').forEach(place)
    // Chips placed on a redraw set off the observer once more; that pass skips the text inside
    // chips, adds nothing and so ends.
    const observer = new MutationObserver(draw)
    draw()
    if (message)
      observer.observe(message, { childList: true, subtree: true, characterData: true })
    onCleanup(() => {
      observer.disconnect()
      remove()
    })
  }, { flush: 'post', immediate: true })

  return chips
}

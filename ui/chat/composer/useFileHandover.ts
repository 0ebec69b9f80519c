import type { Ref } from 'vue'
import { useEventListener } from '@vueuse/core'
import { computed, ref } from 'vue'
import { kindOfFlags } from '#ui/core/conversations/conversationKinds.ts'
import { answerOf } from '#ui/core/room.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'

const FORMATTED_TEXTS = ['text/html', 'text/rtf']
const PICTURES = ['image/jpeg', 'image/png']

/** Files that were copied as such. To formatted text, such as tables, other programs add a picture or a file of it, which is left out. */
export function filesOfPaste(data: Pick<DataTransfer, 'types' | 'files' | 'getData'>): File[] {
  const pasted = [...data.files]
  const text = data.getData('text/plain').trim()
  // A picture of a web page may come with its address as text, and so may the picture of a cell.
  const hasWords = text !== '' && (!/^https?:\S+$/i.test(text) || /<table\b/i.test(data.getData('text/html')))
  const isText = data.types.some(type => FORMATTED_TEXTS.includes(type)) && (hasWords || !pasted.some(({ type }) => PICTURES.includes(type)))
  return isText ? [] : pasted
}

/** The addresses in what a browser hands over when a link is dragged. */
export function linksOfDrop(data: Pick<DataTransfer, 'getData'>): string[] {
  return data.getData('text/uri-list').split(/\r?\n/).filter(line => /^https?:/i.test(line))
}

/** Hands files that are pasted into a split's composer to the room that attaches them. */
export function handOverPaste(splitId: string, event: ClipboardEvent): void {
  const handlePaste = answerOf('handlePaste')
  const files = handlePaste && event.clipboardData ? filesOfPaste(event.clipboardData) : []
  if (files.length === 0)
    return
  event.preventDefault()
  void handlePaste!(splitId, files)
}

/** Something of the page itself is dragged, such as a conversation in the sidebar: it is not attached. */
let isOwnDrag = false

/** What is dropped on a split goes to the conversation's kind, if that wants it, else to the room that attaches files. */
function takerOfDrops(ownerId: string) {
  const { activeConversation, availableSplits } = useActiveTextConversationSession()
  const isSplit = availableSplits.some(({ id }) => id === ownerId)
  return (isSplit ? kindOfFlags(activeConversation)?.takeDrop : undefined) ?? answerOf('handleDrop')
}

/** Makes a split, or a form by its id, take what is dropped on it, as long as a room wants it. */
export function useDropTarget(ownerId: string, target: Ref<HTMLElement | null>) {
  /** Counts the entered elements: entering a child comes before leaving its parent. */
  const depth = ref(0)
  const takes = ({ dataTransfer }: DragEvent) =>
    !isOwnDrag && takerOfDrops(ownerId) !== undefined && dataTransfer?.types.some(type => type === 'Files' || type === 'text/uri-list')

  useEventListener(document, 'dragstart', () => isOwnDrag = true)
  useEventListener(document, ['dragend', 'drop'], () => {
    isOwnDrag = false
    depth.value = 0
  })
  // An entered element may leave the page, as a list does that makes way for the hint. Nothing tells then that the files have left it:
  // what is entered next is not counted, and entering anything else ends the count. Asked first, since the element may be gone later.
  useEventListener(document, 'dragenter', ({ target: entered }) => {
    if (!target.value?.contains(entered as Node))
      depth.value = 0
  }, { capture: true })
  useEventListener(target, 'dragenter', (event) => {
    const hasPreviousGone = (event.relatedTarget as Node | null)?.isConnected === false
    if (takes(event) && !(hasPreviousGone && depth.value > 0))
      depth.value++
  })
  useEventListener(target, 'dragleave', event => takes(event) && (depth.value = Math.max(0, depth.value - 1)))
  useEventListener(target, 'dragover', event => takes(event) && event.preventDefault())
  useEventListener(target, 'drop', (event) => {
    if (!takes(event) || event.altKey)
      return
    event.preventDefault()
    // What is typed next is about the files.
    if (!target.value?.contains(document.activeElement))
      target.value?.querySelector<HTMLElement>('[data-composer]')?.focus()
    void takerOfDrops(ownerId)!(ownerId, { files: [...event.dataTransfer!.files], links: linksOfDrop(event.dataTransfer!) })
  })
  return { isDraggedOver: computed(() => depth.value > 0) }
}

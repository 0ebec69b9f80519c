import { deferToast } from '#ui/core/notices/deferredToast.ts'
import { UnreadableFile } from '../reading/unreadableFile.ts'
import { reportFailedItems } from './attachmentErrors.ts'

/** What is being read, for chats and for the library. A reload of the page cuts it off; the next page says which it was. */
export const itemsUnderWay = new Set<{ readonly name: string }>()

globalThis.addEventListener?.('pagehide', () => {
  reportFailedItems([...itemsUnderWay].map(({ name }) => ({ name, error: new UnreadableFile('cutOff') })), [], deferToast)
})

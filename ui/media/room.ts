/*
 * Registers media sessions as a kind of conversation, together with the holder that finds their
 * outputs by attachment.
 */
import type { Room } from '#ui/core/room.ts'
import { CONVERSATION_TEXT_TYPE_IMAGE_STUDIO } from '#ui/core/conversations/conversationTypes.ts'
import { mediaHolder } from './session/mediaHolder.ts'

/** Pictures and videos that models make from prompts and from each other. */
export const media: Room = {
  name: 'media',
  attachmentHolders: [mediaHolder],
  conversationKinds: [{
    id: 'media',
    storedType: CONVERSATION_TEXT_TYPE_IMAGE_STUDIO,
    flag: 'isImageStudioSession',
    mnemonic: 'is',
    order: 70,
    icon: 'tabler:photo-video',
    label: 'studio3.conversation.create.newMediaSession',
    newTitle: 'mediaStudio.newSession',
    isSyncOff: true,
    // The body, the bar and the drop handler are imported on demand, so registering the room does
    // not itself load the studio.
    body: () => import('./studio/MediaStudio.vue'),
    bar: () => import('./studio/MediaSplitBar.vue'),
    takeDrop: async (splitId, dropped) => (await import('./context/addDroppedFiles.ts')).addDroppedFiles(splitId, dropped),
  }],
}

import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import { useRouter } from 'vue-router'
import { kindOfMnemonic } from '#ui/core/conversations/conversationKinds.ts'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { answerOf } from '#ui/core/room.ts'

declare module '#ui/core/room.ts' {
  interface Answers {
    /** The project in which a new conversation belongs. */
    findProjectForNewConversation: () => Promise<string>
  }
}

/** What a new media session begins with, in the query of its address. */
export interface MediaSessionSeed {
  seedAttachmentId: string
  /** The model that made the attachment, if a model did. */
  seedModelId?: string
  seedProviderId?: string
}

/** Begins media sessions with pictures and videos of the library. */
export function useMediaSessions() {
  const router = useRouter()

  async function start(seed: MediaSessionSeed): Promise<void> {
    const projectId = await answerOf('findProjectForNewConversation')?.()
    await router.push(conversationRoute({ projectId, query: { t: 'is', ...seed } }))
  }

  return {
    /** Hidden while no room has such sessions. */
    entryFor({ id, type, metadata }: AttachmentRow, madeBy?: { id?: string, providerId?: string } | null): MenuItem {
      const isMedia = type === 'image' || metadata?.type?.startsWith('video/') === true
      return {
        label: t('studio3.conversation.create.newMediaSession'),
        icon: 'tabler:photo-video',
        visible: isMedia && kindOfMnemonic('is') !== undefined,
        command: () => void start({ seedAttachmentId: id, seedModelId: madeBy?.id, seedProviderId: madeBy?.providerId }),
      }
    },
  }
}

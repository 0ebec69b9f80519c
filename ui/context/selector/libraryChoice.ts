import type { AttachmentRow, AttachmentType } from '#ui/data/schema/schema.ts'
import { readonly } from 'vue'
import { useRouter } from 'vue-router'
import { hasPage } from '#ui/core/page/routes.ts'
import { useShellNavigation } from '#ui/kit/studio/useShellNavigation.ts'
import { useSplitAttachmentsStore } from '../store/splitAttachmentsStore.ts'
import { currentChoice } from './choosing.ts'

const LIBRARY_PAGE = '/context-studio'

/** Leads to the library to choose for a split or a form, and back with what was chosen. */
export function useLibraryChoice() {
  const router = useRouter()
  const { goBack } = useShellNavigation()

  async function begin(ownerId: string, types: AttachmentType[]): Promise<void> {
    const { all } = useSplitAttachmentsStore(ownerId).attachmentsStore
    currentChoice.value = { ownerId, types, selectedIds: all.filter(({ type, isSelected }) => isSelected && types.includes(type)).map(({ id }) => id) }
    await router.push(LIBRARY_PAGE)
    // The choice ends however the user leaves the library.
    const stop = router.afterEach(({ path }) => {
      if (path.startsWith(LIBRARY_PAGE))
        return
      currentChoice.value = undefined
      stop()
    })
  }

  return {
    /** Undefined when the library was not opened for a choice. */
    choice: readonly(currentChoice),
    canBegin: hasPage(router, LIBRARY_PAGE),
    begin,
    /** Gives the chosen attachments to the split or form that asked, and goes back there. False when they could not be stored. */
    async finish(rows: readonly AttachmentRow[]): Promise<boolean> {
      if (!currentChoice.value)
        return false
      const { ownerId, types } = currentChoice.value
      const isStored = await useSplitAttachmentsStore(ownerId).attachmentsStore.updateAttachments(rows, types)
      if (isStored)
        await goBack()
      return isStored
    },
    cancel: goBack,
  }
}

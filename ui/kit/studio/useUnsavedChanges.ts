import type { RouteLocationNormalized } from 'vue-router'
import { onBeforeRouteLeave, onBeforeRouteUpdate } from 'vue-router'
import { t } from '#ui/core/i18n/i18n.ts'
import { useConfirmDialogs } from '../overlays/useConfirmDialogs.ts'
import { useSaveKey } from './useSaveKey.ts'

interface EditedPage {
  isDirty: () => boolean
  save: () => unknown
  /** Forgets what was changed. */
  drop: () => unknown
  /** Whether the page stays open under that address, as a new thing does that gets its own once it is saved. */
  staysAt?: (address: RouteLocationNormalized) => boolean
}

/** On a page of a studio: Ctrl+S saves, and nobody leaves unsaved changes without being asked. */
export function useUnsavedChanges({ isDirty, save, drop, staysAt = () => false }: EditedPage) {
  const { confirmDiscard } = useConfirmDialogs()

  /** Also before something else takes the place of what is edited. */
  async function mayLeave(): Promise<boolean> {
    if (isDirty())
      await confirmDiscard({ header: t('kit.studio.unsaved'), message: t('kit.studio.unsavedMessage'), onConfirm: drop })
    return !isDirty()
  }
  onBeforeRouteLeave(mayLeave)
  onBeforeRouteUpdate(to => staysAt(to) || mayLeave())

  useSaveKey(save)
  return { mayLeave }
}

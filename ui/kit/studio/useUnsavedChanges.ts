import type { RouteLocationNormalized } from 'vue-router'
import { until } from '@vueuse/core'
import { onBeforeRouteLeave, onBeforeRouteUpdate, useRouter } from 'vue-router'
import { t } from '#ui/core/i18n/i18n.ts'
import { useConfirmDialogs } from '../overlays/useConfirmDialogs.ts'
import { useSaveKey } from './useSaveKey.ts'

interface EditedPage {
  isDirty: () => boolean
  save: () => unknown
  /** Whoever leaves meanwhile waits for the end of it. */
  isSaving?: () => boolean
  /** Forgets what was changed. */
  drop: () => unknown
  /** Whether the page stays open under that address, as a new thing does that gets its own once it is saved. */
  staysAt?: (address: RouteLocationNormalized) => boolean
}

/** For the router: who leaves while the page is being saved waits for the end of it. */
export function useLeaving(isSaving: () => boolean, mayLeave: () => Promise<boolean>) {
  const router = useRouter()
  return async ({ fullPath }: RouteLocationNormalized): Promise<boolean> => {
    if (!isSaving())
      return mayLeave()
    await until(isSaving).toBe(false)
    // A new thing goes to its own address now, which ends this way: it begins once more.
    setTimeout(() => void router.push(fullPath))
    return false
  }
}

/** On a page of a studio: Ctrl+S saves, and nobody leaves unsaved changes without being asked. */
export function useUnsavedChanges({ isDirty, save, isSaving = () => false, drop, staysAt = () => false }: EditedPage) {
  const { confirmDiscard } = useConfirmDialogs()

  /** Also before something else takes the place of what is edited. */
  async function mayLeave(): Promise<boolean> {
    if (isDirty())
      await confirmDiscard({ header: t('kit.studio.unsaved'), message: t('kit.studio.unsavedMessage'), onConfirm: drop })
    return !isDirty()
  }

  const leave = useLeaving(isSaving, mayLeave)
  onBeforeRouteLeave(leave)
  onBeforeRouteUpdate(to => staysAt(to) || leave(to))

  useSaveKey(save)
  return { mayLeave }
}

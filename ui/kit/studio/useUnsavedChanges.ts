import type { RouteLocationNormalized } from 'vue-router'
import { until } from '@vueuse/core'
import { onBeforeRouteLeave, onBeforeRouteUpdate, useRouter } from 'vue-router'
import { t } from '#ui/core/i18n/i18n.ts'
import { useConfirmDialogs } from '../overlays/useConfirmDialogs.ts'
import { useSaveKey } from './useSaveKey.ts'

interface EditedPage {
  isDirty: () => boolean
  save: () => unknown
  /** Leaving the page waits until this is false. */
  isSaving?: () => boolean
  /** Drops the changes. */
  drop: () => unknown
  /** Whether the page stays open at that address, like that of a new item when it is saved and gets its own. */
  staysAt?: (address: RouteLocationNormalized) => boolean
}

/** For the router: leaving the page waits until it is saved. */
export function useLeaveGuard(isSaving: () => boolean, mayLeave: () => Promise<boolean>) {
  const router = useRouter()
  return async ({ fullPath }: RouteLocationNormalized): Promise<boolean> => {
    if (!isSaving())
      return mayLeave()
    await until(isSaving).toBe(false)
    // A saved new item now moves to its own address, which cancels this navigation: it is started again.
    setTimeout(() => void router.push(fullPath))
    return false
  }
}

/** On a page of a studio: Ctrl+S saves, and nobody leaves unsaved changes without being asked. */
export function useUnsavedChanges({ isDirty, save, isSaving = () => false, drop, staysAt = () => false }: EditedPage) {
  const { confirmDiscard } = useConfirmDialogs()

  /** Also called before another item replaces the edited one. */
  async function mayLeave(): Promise<boolean> {
    if (isDirty())
      await confirmDiscard({ header: t('kit.studio.unsaved'), message: t('kit.studio.unsavedMessage'), onConfirm: drop })
    return !isDirty()
  }

  const leave = useLeaveGuard(isSaving, mayLeave)
  onBeforeRouteLeave(leave)
  onBeforeRouteUpdate(to => staysAt(to) || leave(to))

  useSaveKey(save)
  return { mayLeave }
}

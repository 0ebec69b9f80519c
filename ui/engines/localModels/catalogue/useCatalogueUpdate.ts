/*
 * Turns the store's state into dialogs and toasts for a check that the user starts. The returned
 * function fetches if nothing waits yet, then asks for consent, or tells that the list is current
 * or could not be had.
 */
import { onScopeDispose } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellDone, useAppToast } from '#ui/core/notices/toast.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { useLocalModelsCatalogueStore } from './localModelsCatalogueStore.ts'

const text = (name: string) => t(`modelHub.localModels.catalog.${name}`)

/** Looks for a newer catalogue when the user asks, and takes it when they agree. */
export function useCatalogueUpdate() {
  const store = useLocalModelsCatalogueStore()
  const { confirmAction } = useConfirmDialogs()
  const toast = useAppToast()
  // The fetch may outlast the component that asked for it; without this flag a dialog would open
  // on another page.
  let isPageOpen = true
  onScopeDispose(() => isPageOpen = false)

  function apply(): void {
    // With nothing waiting the result is undefined, and neither message appears.
    const applied = store.applyCatalogUpdate()
    if (applied?.persisted)
      tellDone(text('updated'))
    else if (applied)
      toast.add({ severity: 'warn', summary: t('done'), detail: text('saveFailed'), life: 5000 })
  }

  return async function checkForCatalogueUpdate(): Promise<void> {
    // A list found by an earlier check is offered at once, without another fetch.
    if (!store.hasUpdate)
      await store.checkForUpdates({ force: true })
    if (!isPageOpen)
      return
    if (store.hasUpdate) {
      await confirmAction({
        header: text('updateTitle'),
        message: text('updateMessage'),
        acceptLabel: text('update'),
        rejectLabel: text('later'),
        isAlwaysAsked: true,
        onConfirm: apply,
      })
    }
    else if (store.checkStatus === 'current') {
      tellDone(text('current'))
    }
    else {
      // Also reached while the status is still 'idle', as when there is no address to fetch from.
      toast.add({ severity: 'warn', summary: text('unavailable'), detail: text('unavailableDetail'), life: 4000 })
    }
  }
}

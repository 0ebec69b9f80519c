import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/toast.ts'

/** How the studios and pickers of this room tell what came of something. */
export const tellDone = (detail: string): void => useAppToast().add({ severity: 'success', summary: t('done'), detail, life: 2500 })
export const tellError = (detail: string): void => useAppToast().add({ severity: 'error', summary: t('error'), detail, life: 4000 })

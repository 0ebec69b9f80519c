import type { HostPageTexts } from '#shared/channels/shell.ts'
import { watchEffect } from 'vue'
import { HOST_PAGE_TEXTS } from '#shared/channels/shell.ts'
import { i18n, t } from '#ui/core/i18n/i18n.ts'

/** The desktop process shows some pages of its own, and has no texts. */
export function tellHostPageTexts(): void {
  watchEffect(() =>
    globalThis.desktopApi?.send(
      'setHostPageTexts',
      {
        ...Object.fromEntries(HOST_PAGE_TEXTS.map(name => [name, t(`hostPages.${name}`)])),
        cancel: t('cancel'),
        language: i18n.global.locale.value,
      } as HostPageTexts,
    ),
  )
}

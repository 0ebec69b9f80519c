import type { Result } from '#ui/core/result.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { installOneByOne } from '#ui/core/installOneByOne.ts'
import { tellDone, tellError } from '#ui/core/toast.ts'

/** "Install All", and what came of it. */
export async function installAndTell<Item extends { name: string }>(title: string, items: readonly Item[], install: (item: Item) => Promise<Result<unknown>>): Promise<void> {
  const { installed, failed } = await installOneByOne({ title, items, nameOf: ({ name }) => name, install })
  if (installed)
    tellDone(t('personaStudio.discover.installedMany', {}, installed))
  if (failed)
    tellError(t('personaStudio.discover.failed', {}, failed))
}

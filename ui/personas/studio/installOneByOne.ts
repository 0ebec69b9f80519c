import type { Result } from '#ui/core/result.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { runJob } from '#ui/core/jobs.ts'
import { tellDone, tellError } from '../toasts.ts'

/** "Install All": a job that can be stopped between two items. One that fails does not keep the others out. */
export async function installOneByOne<Item>(name: string, items: readonly Item[], install: (item: Item) => Promise<Result<unknown>>): Promise<void> {
  let installed = 0
  let failed = 0
  await runJob({ name }, async ({ signal, report }) => {
    for (const item of items) {
      if (signal.aborted)
        return
      if ((await install(item)).isOk)
        installed++
      else
        failed++
      report({ progress: (installed + failed) / items.length })
    }
  })
  if (installed)
    tellDone(t('personaStudio.discover.installedMany', {}, installed))
  if (failed)
    tellError(t('personaStudio.discover.failed', {}, failed))
}

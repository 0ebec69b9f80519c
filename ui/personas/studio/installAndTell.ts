/*
 * Installs several named items and hands the counts of successes and failures to one notice.
 */
import type { Result } from '#ui/core/result.ts'
import { installOneByOne } from '#ui/core/background/installOneByOne.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellInstalled } from '#ui/core/notices/tellInstalled.ts'

/** Installs the items one by one, and tells the outcome. */
export async function installAndTell<Item extends { name: string }>(
  title: string,
  items: readonly Item[],
  install: (item: Item) => Promise<Result<unknown>>,
): Promise<void> {
  // A count of zero passes false in place of a text: 3 installed and 0 failed give a text for the
  // first argument only.
  const { installed, failed } = await installOneByOne({ title, items, nameOf: ({ name }) => name, install })
  tellInstalled(installed > 0 && t('personaStudio.discover.installedMany', {}, installed), failed > 0 && t('personaStudio.discover.failed', {}, failed))
}

import type { WebContentResponse } from '#shared/web/webContent.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { ReaderKeyMissing } from '#ui/data/attachments/webReaders.ts'
import { useJinaApiKeysStore } from '../keys/jinaApiKeysStore.ts'

/** One page, read by Jina with a key of the user's; throws when that cannot be done. */
export async function readWithJina(address: string, signal?: AbortSignal, tokenBudget?: number): Promise<WebContentResponse> {
  const keys = useJinaApiKeysStore()
  await keys.ensureLoaded()
  if (!keys.hasValidJinaApiKeys)
    throw new ReaderKeyMissing(t('jinaAPI.keyNeeded.forPages'))
  const { webpageResponses: [page], failures: [failure] } = (await keys.fetchWebpages([address], undefined, signal, tokenBudget)).unwrap()
  if (!page)
    throw failure
  return page
}

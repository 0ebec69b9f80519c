import type { WebContentResponse } from '#shared/web/webContent.ts'
import { useEventBus } from '@vueuse/core'
import { defineStore } from 'pinia'
import { computed, ref, shallowReadonly } from 'vue'
import { addressOf } from '#shared/addresses.ts'
import { createOrder } from '#shared/createOrder.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { fetchSettingList, saveSettingValueByKey } from '#ui/data/settings/settingRows.ts'
import { requestJson, ServiceError } from '../services/requestJson.ts'

export interface JinaApiKey { value: string, isValid: boolean }

/** What the reader answers for a page, or why it cannot read it. */
interface ReaderAnswer {
  code: number
  data: { title?: string, description?: string, url?: string, content?: string, links?: Record<string, string> } | null
  readableMessage?: string
  message?: string
}

/** A small page that is always there. */
const PAGE_TO_TRY_KEYS = 'https://example.com'

/** The user's keys for Jina, of which each request takes any valid one, and the pages that Jina reads with them. */
export const useJinaApiKeysStore = defineStore('jinaApiKeys', () => {
  const allKeys = ref<JinaApiKey[]>([])
  let loading: Promise<unknown> | undefined
  const inOrder = createOrder()

  async function load(): Promise<Result<JinaApiKey[]>> {
    const stored = await fetchSettingList<JinaApiKey>(SETTINGS_KEYS.JINA_API_KEYS)
    allKeys.value = stored.unwrap(list => list, () => [])
    return stored
  }

  const ensureLoaded = (): Promise<unknown> => loading ??= load()

  // In a locked workspace the keys cannot be read, and none may stay in memory.
  useEventBus(BUS_MESSAGES.SYNC_ENCRYPTION_STATUS).on(() => void (loading = load()))

  /** Changes the stored list, so that one that could not be read is not replaced. */
  function change(edit: (keys: JinaApiKey[]) => JinaApiKey[]): Promise<Result<unknown>> {
    return inOrder(() => Result.from(async () => {
      const keys = edit((await load()).unwrap())
      const saved = await saveSettingValueByKey(SETTINGS_KEYS.JINA_API_KEYS, JSON.stringify(keys))
      await load()
      saved.unwrap()
    }))
  }

  function getValidKey(): string | undefined {
    const valid = allKeys.value.filter(({ isValid }) => isValid)
    return valid[Math.floor(Math.random() * valid.length)]?.value
  }

  /** Reads pages side by side, and tells why Jina could not read the others. With a budget, only their text is fetched. */
  function fetchWebpages(
    addresses: string[],
    key = getValidKey(),
    signal?: AbortSignal,
    tokenBudget?: number,
  ): Promise<Result<{ status: 200, webpageResponses: WebContentResponse[], failures: ServiceError[] }>> {
    return Result.from(async () => {
      if (!key)
        throw new Error('noApiKey')
      const answers = await Promise.all(addresses.map(async (address) => {
        const { code, data, readableMessage, message } = await requestJson<ReaderAnswer>({
          service: 'Jina',
          address: `${addressOf('jinaReader')}/${address}`,
          headers: {
            'Accept': 'application/json',
            'Authorization': `Bearer ${key}`,
            'X-With-Links-Summary': 'true',
            ...tokenBudget !== undefined && { 'X-Retain-Images': 'none', 'X-Return-Format': 'markdown' },
            ...tokenBudget && { 'X-Token-Budget': String(tokenBudget) },
          },
          signal,
        })
        if (code !== 200)
          return new ServiceError(readableMessage || message || t('jinaAPI.pageFailed'), { status: code })
        const { title = '', description = '', url = address, content = '', links = {} } = data ?? {}
        return { code, status: code, data: { title, description, url, content, links, contentFormat: 'markdown' as const } }
      }))
      return { status: 200, webpageResponses: answers.filter(answer => 'data' in answer), failures: answers.filter(answer => answer instanceof ServiceError) }
    })
  }

  return {
    allKeys: shallowReadonly(allKeys),
    hasValidJinaApiKeys: computed(() => allKeys.value.some(({ isValid }) => isValid)),
    ensureLoaded,
    getValidKey,
    fetchWebpages,
    addKey: (key: JinaApiKey) => change(keys => [...keys.filter(({ value }) => value !== key.value), key]),
    removeKey: ({ value }: Pick<JinaApiKey, 'value'>) => change(keys => keys.filter(key => key.value !== value)),
    updateKeyStatus: ({ value }: Pick<JinaApiKey, 'value'>, isValid: boolean) =>
      change(keys => keys.map(key => key.value === value ? { ...key, isValid } : key)),
    /** Whether Jina takes a key. Fails when it did not say so, as without a network. */
    async verifyKey(key: string): Promise<boolean> {
      const read = await fetchWebpages([PAGE_TO_TRY_KEYS], key)
      if (read.isOk)
        return true
      if (read.error instanceof ServiceError && read.error.status !== undefined && read.error.status < 500)
        return false
      throw read.error
    },
  }
})

import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import { computed, onScopeDispose, ref, watch } from 'vue'
import { getDesktopFetch } from '#ui/core/network/desktopFetch.ts'
import { isPictureType, isPlayableType } from '../reading/fileKind.ts'
import { useStoredPicture } from './storedPictures.ts'
import { webPicturesOf } from './webPictures.ts'

export type PicturedAttachment = Pick<AttachmentRow, 'type' | 'metadata' | 'fileId'>

/** Earlier versions stored some pictures as documents. */
export function isPicture({ type, metadata }: Pick<AttachmentRow, 'type' | 'metadata'>): boolean {
  return type === 'image' || (type === 'document' && isPictureType(metadata?.type))
}

/** A video or sound that lies in the library itself. */
export const isPlayable = ({ metadata }: Pick<AttachmentRow, 'metadata'>): boolean => isPlayableType(metadata?.type)

const TIMEOUT_MS = 15_000

/** Some sites show their pictures on their own pages only; the desktop process is not asked where it comes from. */
async function fetchBesidePage(address: string): Promise<string | undefined> {
  const desktopFetch = /^https?:/i.test(address) ? getDesktopFetch() : undefined
  const response = await desktopFetch?.(address, { signal: AbortSignal.timeout(TIMEOUT_MS) }).catch(() => undefined)
  const picture = response?.ok && response.headers.get('content-type')?.startsWith('image/') ? await response.blob().catch(() => undefined) : undefined
  return picture && URL.createObjectURL(picture)
}

/** The picture of an attachment: a stored one, else what its site shows. `tryNext` is for the `error` of the element that shows it. */
export function useAttachmentPicture(attachment: () => PicturedAttachment | undefined, { isSmall = false } = {}) {
  const stored = useStoredPicture(() => {
    const row = attachment()
    return row && isPicture(row) ? row.fileId : undefined
  }, { isSmall })
  const candidates = computed(() => {
    const row = attachment()
    return row ? webPicturesOf(row) : []
  })
  const index = ref(0)
  const fetched = ref<string>()
  const hasFailed = ref(false)
  const url = computed(() => hasFailed.value ? undefined : stored.value ?? fetched.value ?? candidates.value[index.value])

  const forget = () => {
    fetched.value && URL.revokeObjectURL(fetched.value)
    fetched.value = undefined
  }
  watch(() => candidates.value.join('\n'), () => {
    forget()
    index.value = 0
  })
  watch(stored, () => hasFailed.value = false)
  onScopeDispose(forget)

  async function tryNext(): Promise<void> {
    const address = candidates.value[index.value]
    if (stored.value || !address) {
      hasFailed.value = true
      return
    }
    const isSecondAttempt = fetched.value !== undefined
    forget()
    const found = isSecondAttempt ? undefined : await fetchBesidePage(address)
    if (candidates.value[index.value] !== address)
      found && URL.revokeObjectURL(found)
    else if (found)
      fetched.value = found
    else
      index.value++
  }
  return { url, tryNext }
}

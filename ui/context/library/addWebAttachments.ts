import type { AttachmentRow, AttachmentType } from '#ui/data/schema/schema.ts'
import { untilAborted } from '#shared/untilAborted.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { parseYouTubeVideoId } from '#ui/core/texts/youTubeLinks.ts'
import { fetchAttachmentsOfType } from '#ui/data/attachments/attachments.ts'
import { findWebReader } from '#ui/data/attachments/webReaders.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { addTranscript, checkPage, saveWebpageAttachments, saveYouTubeAttachments } from './webAttachments.ts'

const TIMEOUT_MS = 90_000
/** Chats that attach a page at the same time share its copy. Later, the page is read anew. */
const FRESH_MS = 60_000

/** One form for all ways to write the address of a page. */
function normalizePageAddress(address: string | undefined): string | undefined {
  const url = URL.parse(address?.trim() ?? '')
  return url && /^https?:$/.test(url.protocol) ? `${url.host.replace(/^www\./, '')}${url.pathname.replace(/\/+$/, '')}${url.search}` : undefined
}

const keyOf: Partial<Record<AttachmentType, (row: AttachmentRow) => string | undefined>> = {
  webpage: ({ metadata, createdAt }) => Date.now() - Date.parse(createdAt) < FRESH_MS ? normalizePageAddress(metadata?.url) : undefined,
  youTubeLink: ({ metadata }) => metadata?.videoId,
}

/** A video that was just streamed gets its transcript later. */
const mayHaveGrown = ({ type, metadata }: AttachmentRow) => type === 'youTubeLink' && metadata?.hasText === false

/** Answers a function that finds the attachment of an address, or makes it. Each video comes into the library once, a page anew when its copy is old. */
export function addWebAttachments(folderId?: string): (address: string, signal: AbortSignal) => Promise<AttachmentRow> {
  const known = new Map<AttachmentType, Promise<Map<string, AttachmentRow | Promise<AttachmentRow>>>>()
  const loadKnown = async (type: AttachmentType) =>
    new Map(
      (await fetchAttachmentsOfType(type)).unwrap().reverse().flatMap((row): [string, AttachmentRow][] => {
        const key = keyOf[type]!(row)
        return key ? [[key, row]] : []
      }),
    )

  return async (address, callerSignal) => {
    const videoId = parseYouTubeVideoId(address)
    const type = videoId ? 'youTubeLink' : 'webpage'
    const key = videoId ?? normalizePageAddress(address)
    if (!key)
      throw new Error(t('attachments.noWebAddress'))
    if (!known.has(type))
      known.set(type, loadKnown(type))
    const rows = await known.get(type)!
    const reader = findWebReader(type)
    const before = await rows.get(key)
    if (before && !(reader && mayHaveGrown(before)))
      return before

    const workspaces = useWorkspacesStore()
    await workspaces.ensureLoaded()
    const slug = workspaces.activeWorkspace?.slug
    if (!reader || !slug)
      throw new Error(t(videoId ? 'remoteToolsConnector.connectionRequired' : 'attachments.noPageReader'))
    const timeout = AbortSignal.timeout(TIMEOUT_MS)
    const signal = AbortSignal.any([callerSignal, timeout])
    /** Two addresses may lead to the same page, `finalKey`. */
    const once = (finalKey: string | undefined, save: () => Promise<AttachmentRow[]>) => {
      const rowKey = finalKey ?? key
      const row = rows.get(rowKey) ?? save().then(([saved]) => saved!).catch((error) => {
        // Forgets the failure, so that the user can try again.
        rows.delete(rowKey)
        throw error
      })
      rows.set(rowKey, row)
      return row
    }
    /** Some pages never end, and some readers ignore the signal. */
    const inTime = <T>(reading: Promise<T>) => untilAborted(reading, signal).catch((error) => {
      throw timeout.aborted && !callerSignal.aborted ? new Error(t('attachments.webTooSlow')) : error
    })
    if (videoId) {
      const info = await inTime(reader.readVideo!(videoId, signal)).catch((error) => {
        if (!before)
          throw error
      })
      if (!info || (before && info.transcript.length === 0))
        return before!
      if (before)
        return addTranscript(before, info, slug)
      return once(info.id || videoId, () => saveYouTubeAttachments([info], slug, folderId))
    }
    const page = await inTime(reader.readPage!(address, signal))
    checkPage(page)
    return once(normalizePageAddress(page.data.url), () => saveWebpageAttachments([page], slug, folderId))
  }
}

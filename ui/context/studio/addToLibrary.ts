/*
 * Brings files, web pages and videos into a folder of the library and queues the new rows for
 * their metadata. Files go through a background job that reduces pictures where the settings or
 * the user ask for it, saves each file by itself and gathers the failures for one report at the
 * end. Links take the opposite course: all addresses are read before the first row is saved, so
 * one failing read stops the whole batch. Video addresses have to pass through parseAddresses
 * first, since addLinksToLibrary counts on each one naming a video.
 */
import type { WebContentResponse } from '#shared/web/webContent.ts'
import type { WebReader, WebReaderKind } from '#ui/data/attachments/webReaders.ts'
import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import type { FailedItem } from '../store/attachmentErrors.ts'
import { runJob } from '#ui/core/background/jobs.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { findAddresses } from '#ui/core/texts/findAddresses.ts'
import { parseYouTubeVideoId } from '#ui/core/texts/youTubeLinks.ts'
import { findWebReader, ReaderKeyMissing } from '#ui/data/attachments/webReaders.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { DEFAULT_IMAGE_QUALITY, reduceImageFile } from '../library/reduceImageFile.ts'
import { saveFileAttachments } from '../library/saveFileAttachments.ts'
import { checkPage, saveWebpageAttachments, saveYouTubeAttachments } from '../library/webAttachments.ts'
import { queueNewAttachments } from '../metadata/attachmentMetadata.ts'
import { isPictureType } from '../reading/fileKind.ts'
import { describeAttachmentError, reportFailedItems } from '../store/attachmentErrors.ts'
import { itemsUnderWay } from '../store/itemsUnderWay.ts'

interface Target {
  /** The slug of the workspace. */
  slug: string
  folderId: string
}

/** Each file is held in memory while it is read. */
const FILES_AT_ONCE = 4

type AskToReduce = (pictures: number, quality: number) => Promise<boolean>

/**
 * Gives the quality to reduce with, or undefined to leave the files as they are. GIFs are not
 * counted, so a batch of nothing but GIFs is 'off' without a look at the mode and without a
 * question.
 */
async function qualityFor(files: readonly File[], ask: AskToReduce): Promise<number | undefined> {
  const { IMAGE_REDUCTION_MODE, IMAGE_REDUCTION_QUALITY } = SETTINGS_KEYS.ATTACHMENTS_STUDIO
  const settings = useSettingsStore()
  const pictures = files.filter(({ type }) => isPictureType(type) && type !== 'image/gif').length
  const mode = pictures > 0 ? await settings.findSetting(IMAGE_REDUCTION_MODE, 'off') : 'off'
  // Number() gives NaN for text that is no number and 0 for "0"; both are falsy and give way to
  // the default.
  const quality = Number(await settings.findSetting(IMAGE_REDUCTION_QUALITY, String(DEFAULT_IMAGE_QUALITY))) || DEFAULT_IMAGE_QUALITY
  return mode === 'auto' || (mode === 'manual' && await ask(pictures, quality)) ? quality : undefined
}

/** Adds files to a folder of the library, each on its own, and says which ones cannot be read. */
export async function addFilesToLibrary(files: readonly File[], { slug, folderId }: Target, ask: AskToReduce): Promise<void> {
  if (files.length === 0)
    return
  const qualityPercent = await qualityFor(files, ask)
  const failures: FailedItem[] = []
  const added: AttachmentRow[] = []
  files.forEach(file => itemsUnderWay.add(file))
  await runJob({ name: t('studio3.context.messages.adding', {}, files.length) }, async ({ signal, report }) => {
    const waiting = [...files]
    let done = 0
    const takeNext = async (): Promise<void> => {
      // shift() runs without an await in between, so two chains cannot take the same file. After
      // an abort the chains take nothing more, but a file already taken runs to its end.
      const file = signal.aborted ? undefined : waiting.shift()
      if (!file)
        return
      // Once a quality is set, all files of the batch pass through here, also those that are not
      // pictures.
      const prepared = qualityPercent === undefined ? file : await reduceImageFile({ file, qualityPercent })
      const { saved, failed } = await saveFileAttachments([prepared], { slug, folderId, signal })
      // A save cut short by an abort is no failure to tell the user about; rows that were saved
      // still count.
      if (!signal.aborted)
        failures.push(...failed.map(({ error }) => ({ name: file.name, error })))
      added.push(...saved)
      itemsUnderWay.delete(file)
      void queueNewAttachments(saved, { tellsFailures: true })
      // Failed files count as done too: the third of 12 to finish reports 0.25, whatever its place
      // in the list.
      report({ progress: ++done / files.length, detail: file.name })
      await takeNext()
    }
    // Starts four chains, each of which takes its next file when the last is finished. Of ten
    // files, the fifth starts as soon as one of the first four is done; with two files, two chains
    // end at once.
    await Promise.all(Array.from({ length: FILES_AT_ONCE }, takeNext))
  }).finally(() => files.forEach(file => itemsUnderWay.delete(file)))
  reportFailedItems(failures, added)
}

/** The addresses in a pasted text, each once; of videos those that name one. */
export function parseAddresses(text: string, kind: WebReaderKind): string[] {
  return findAddresses(text, { isField: true }).filter(address => kind === 'webpage' || parseYouTubeVideoId(address))
}

/** Of several addresses, names the one that fails. */
function readAll<T>(addresses: readonly string[], signal: AbortSignal, read: (address: string) => Promise<T>): Promise<T[]> {
  return Promise.all(addresses.map(address => read(address).catch((error) => {
    // A lone address needs no label, and an abort or a missing key must reach the caller as it is,
    // to be told apart by its class.
    throw addresses.length === 1 || signal.aborted || error instanceof ReaderKeyMissing
      ? error
      : new Error(t('labelled', { label: address, value: describeAttachmentError(error) }), { cause: error })
  })))
}

async function readPage(reader: WebReader, address: string, signal: AbortSignal): Promise<WebContentResponse> {
  const page = await reader.readPage!(address, signal)
  checkPage(page)
  return page
}

/** Adds pages or videos; when one cannot be read, none is added and it throws. */
export async function addLinksToLibrary(
  addresses: readonly string[],
  kind: WebReaderKind,
  { slug, folderId }: Target,
  signal: AbortSignal,
): Promise<AttachmentRow[]> {
  const reader = findWebReader(kind)
  if (!reader)
    throw new Error(t(kind === 'webpage' ? 'attachments.noPageReader' : 'attachments.noVideoReader'))
  const saved = kind === 'webpage'
    ? await saveWebpageAttachments(await readAll(addresses, signal, address => readPage(reader, address, signal)), slug, folderId)
    : await saveYouTubeAttachments(await readAll(addresses, signal, address => reader.readVideo!(parseYouTubeVideoId(address)!, signal)), slug, folderId)
  void queueNewAttachments(saved, { tellsFailures: true })
  return saved
}

import type { AttachmentRow, AttachmentType } from '#ui/data/schema/schema.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { FailedItem } from './attachmentErrors.ts'
import { until } from '@vueuse/core'
import { computed, effectScope, onScopeDispose, shallowReactive, watch } from 'vue'
import { createOrder } from '#shared/createOrder.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useSplitSubmittingFlag } from '#ui/chat/session/splitState.ts'
import { defineScopedStore } from '#ui/chat/split/scopedStore.ts'
import { useSplitChoices, withAttachment } from '#ui/chat/split/splitChoices.ts'
import { takesOverFrom } from '#ui/chat/split/syncedNeighbours.ts'
import { addToNextConversation } from '#ui/chat/split/useStoredPrompt.ts'
import { runJob } from '#ui/core/background/jobs.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { compareFileNames } from '#ui/core/texts/compareNames.ts'
import { parseYouTubeVideoId } from '#ui/core/texts/youTubeLinks.ts'
import { fetchAttachmentsByIds, groupByKind } from '#ui/data/attachments/attachments.ts'
import { onAttachmentsChanged } from '#ui/data/attachments/attachmentsChanged.ts'
import { fetchConversationTextChatSplitById, updateConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { isLargePhoto } from '../attachments/smallPictures.ts'
import { addWebAttachments } from '../library/addWebAttachments.ts'
import { reduceWhenWanted } from '../library/reduceImageFile.ts'
import { saveFileAttachments } from '../library/saveFileAttachments.ts'
import { queueNewAttachments } from '../metadata/attachmentMetadata.ts'
import { isPictureType } from '../reading/fileKind.ts'
import { useArrivingItems } from './arrivingItems.ts'
import { describeAttachmentError, reportFailedItems } from './attachmentErrors.ts'
import { itemsUnderWay } from './itemsUnderWay.ts'

interface AddingOptions {
  /** Whether the attachment is sent with the next prompt. */
  isSelected?: boolean
  source?: string
  folderId?: string
}

type Arrival = Parameters<ReturnType<typeof useArrivingItems>['add']>[0] & {
  load: (signal: AbortSignal, report: (progress: number) => void) => Promise<AttachmentRow>
}

interface Place {
  /** Splits that take over what is attached here. */
  followers: readonly string[]
  /** The conversation, if it was not saved yet. */
  newConversationId?: string
}

const withoutIds = (references: readonly AttachmentReference[], ids: readonly string[]) => references.filter(({ id }) => !ids.includes(id))

/** The attachments chosen in one place: a split, or a form under an id of its own. What is chosen lies in `useSplitChoices`. */
const useOwnerStore = defineScopedStore((ownerId) => {
  const choices = useSplitChoices(ownerId)
  const rows = shallowReactive(new Map<string, AttachmentRow>())
  const pictureUrls = shallowReactive(new Map<string, string>())
  const revisions = new Map<string, number>()
  const arrivals = useArrivingItems()

  const selectableAttachments = computed(() => choices.chosen.attachments ?? [])
  const all = computed(() => selectableAttachments.value.flatMap(({ id, isSelected }) => {
    const row = rows.get(id)
    return row ? [{ ...row, isSelected: isSelected === true }] : []
  }))
  const arriving = computed(() => [...arrivals.items.values()])
  const isLoading = (...types: AttachmentType[]) => computed(() => arriving.value.some(({ type, state }) => state === 'reading' && types.includes(type)))

  const keep = (found: readonly AttachmentRow[]) => found.forEach(row => rows.set(row.id, row))
  watch(selectableAttachments, async (references, before = []) => {
    const selectionOf = (list: readonly AttachmentReference[], id: string) => list.find(reference => reference.id === id)?.isSelected === true
    for (const { id } of [...before, ...references])
      selectionOf(before, id) !== selectionOf(references, id) && revisions.set(id, (revisions.get(id) ?? 0) + 1)
    const missing = references.filter(({ id }) => !rows.has(id)).map(({ id }) => id)
    const found = missing.length > 0 ? await fetchAttachmentsByIds(missing) : Result.ok([])
    found.unwrap(keep, error => logError('Failed to load attachments by ids', error))
  }, { immediate: true, flush: 'sync' })
  onScopeDispose(onAttachmentsChanged(changed => keep(changed.filter(({ id }) => rows.has(id)))))
  onScopeDispose(() => pictureUrls.forEach(url => URL.revokeObjectURL(url)))

  const choose = (references: AttachmentReference[]) => choices.choose('attachments', references)

  const inOrder = createOrder()
  /** One after the other, so that each finds what the one before has added. */
  const attach = (...item: Parameters<typeof addToChoice>) => inOrder(() => addToChoice(...item))

  /** If the user has opened another conversation meanwhile, the attachment is stored with the former one, where a waiting prompt still gets it. */
  async function addToChoice(row: AttachmentRow, isSelected: boolean, { followers, newConversationId }: Place): Promise<void> {
    rows.set(row.id, row)
    const add = (references?: readonly AttachmentReference[] | null) => withAttachment(references ?? [], { id: row.id, isSelected }, arrivals.order)
    const rowOf = async (splitId: string) => (await fetchConversationTextChatSplitById(splitId)).unwrap(split => split, () => undefined)
    const { activeConversation, availableSplits } = useActiveTextConversationSession()
    const isOpen = availableSplits.some(({ id }) => id === ownerId)
    const left = isOpen ? undefined : await rowOf(ownerId)
    if (!isOpen && !left && newConversationId && newConversationId !== activeConversation.id && !useSplitSubmittingFlag(ownerId).value)
      return addToNextConversation(add)
    if (!left) {
      // A split that was left and opened again has other choices. For a closed one new ones would never end.
      const { choose, chosen } = isOpen ? useSplitChoices(ownerId) : choices
      return void await choose('attachments', add(chosen.attachments))
    }
    await choices.load('attachments', add(left.attachments))
    for (const id of isSelected ? followers : []) {
      const follower = await rowOf(id)
      if (follower)
        await updateConversationTextChatSplit(id, { attachments: add(follower.attachments) })
    }
  }

  /** Adds each item as soon as it is ready, at its place among all that was added here. The list of jobs shows them all. */
  async function take(items: Arrival[], isSelected: boolean): Promise<Result<AttachmentRow[]>> {
    const failed: FailedItem[] = []
    const { activeConversation: { id, isTransient, isVapor }, availableSplits } = useActiveTextConversationSession()
    const splitIds = availableSplits.map(({ id }) => id)
    const place = {
      followers: splitIds.filter(id => takesOverFrom(id, ownerId)),
      newConversationId: isTransient && !isVapor && splitIds.includes(ownerId) ? id : undefined,
    }
    const entries = items.map(({ load, ...item }) => ({ load, item, entry: arrivals.add(item) }))
    const attached = await runJob({ name: t('attachments.reading', {}, items.length), leaving: 'ask' }, async ({ signal: jobSignal, report }) => {
      let done = 0
      const arrived = await Promise.all(entries.map(async ({ load, item, entry }): Promise<AttachmentRow[]> => {
        const signal = AbortSignal.any([jobSignal, entry.signal])
        itemsUnderWay.add(item)
        // A stopped item may still wait for its turn.
        signal.addEventListener('abort', () => itemsUnderWay.delete(item))
        try {
          const row = await load(signal, entry.report)
          signal.throwIfAborted()
          // Some files are no pictures, whatever their name says.
          if (item.pictureUrl)
            row.type === 'image' ? pictureUrls.set(row.id, item.pictureUrl) : URL.revokeObjectURL(item.pictureUrl)
          entry.store(row.id)
          await attach(row, isSelected, place)
          entry.arrive()
          return [row]
        }
        catch (error) {
          item.pictureUrl && URL.revokeObjectURL(item.pictureUrl)
          if (signal.aborted) {
            entry.arrive()
            return []
          }
          entry.fail(describeAttachmentError(error), () => {
            entry.arrive()
            void take([{ ...item, load, pictureUrl: undefined }], isSelected)
          })
          failed.push({ name: item.name, error })
          return []
        }
        finally {
          itemsUnderWay.delete(item)
          report({ progress: ++done / items.length, detail: item.name })
        }
      }))
      return arrived.flat()
    })
    reportFailedItems(failed, attached)
    void queueNewAttachments(attached.filter(({ processingStatus }) => processingStatus === 'notProcessed'), { tellsFailures: true })
    return attached.length === 0 && failed.length > 0 ? Result.err(new Error(describeAttachmentError(failed[0]!.error))) : Result.ok(attached)
  }

  async function addAttachmentFiles(files: readonly File[], { isSelected = true, source, folderId }: AddingOptions = {}): Promise<Result<AttachmentRow[]>> {
    if (files.length === 0)
      return Result.ok([])
    return take(
      // Several files that are dropped begin with the one that was taken hold of.
      files.toSorted(compareFileNames).map((file): Arrival => {
        const isPicture = isPictureType(file.type)
        return {
          name: file.name,
          type: isPicture ? 'image' : 'document',
          size: file.size,
          // Large photos show once they are stored, and are small then.
          pictureUrl: isPicture && !isLargePhoto(file) ? URL.createObjectURL(file) : undefined,
          async load(signal, report) {
            const workspaces = useWorkspacesStore()
            await workspaces.ensureLoaded()
            const slug = workspaces.activeWorkspace?.slug
            if (!slug)
              throw new Error('No active workspace')
            const { saved, failed } = await saveFileAttachments([await reduceWhenWanted(file)], {
              slug,
              source,
              folderId,
              signal,
              onProgress: (_, { done, total }) => report(done / total),
            })
            if (failed[0])
              throw failed[0].error
            return saved[0]!
          },
        }
      }),
      isSelected,
    )
  }

  /** Videos, and pages that were read a moment ago, are taken from the library. */
  async function attachLinks(addresses: readonly string[]): Promise<Result<AttachmentRow[]>> {
    const wanted = [...new Set(addresses.map(address => address.trim()).filter(Boolean))]
    if (wanted.length === 0)
      return Result.ok([])
    const find = addWebAttachments()
    return take(
      wanted.map(address => ({ name: address, type: parseYouTubeVideoId(address) ? 'youTubeLink' : 'webpage', load: signal => find(address, signal) })),
      true,
    )
  }

  return {
    attachments: computed(() => groupByKind(all.value)),
    all,
    selectableAttachments,
    arriving,
    /** The ids of arriving items and their attachments, as they were added. */
    order: arrivals.order,
    isLoadingDocuments: isLoading('document'),
    isLoadingImages: isLoading('image'),
    isLoadingWebpages: isLoading('webpage'),
    isLoadingYouTubeLinks: isLoading('youTubeLink'),
    /** Shows pictures that were added here without reading the library. */
    pictureUrlOf: (attachmentId: string) => pictureUrls.get(attachmentId),
    dismiss: arrivals.dismiss,
    dismissFailed: () => arriving.value.filter(({ state }) => state === 'failed').forEach(({ id }) => arrivals.dismiss(id)),
    /** Has a scope of its own: else the wait would never end when the component that asks is closed. */
    untilArrived: () => effectScope(true).run(() => until(() => arriving.value.some(({ state }) => state === 'reading')).toBe(false, { flush: 'sync' }))!,
    addAttachmentFiles,
    attachLinks,
    loadSelectableAttachments: (references?: readonly AttachmentReference[] | null) => choices.load('attachments', references ? [...references] : null),
    toggleAttachmentSelection: (attachmentId: string) =>
      choose(selectableAttachments.value.map(reference => reference.id === attachmentId ? { ...reference, isSelected: !reference.isSelected } : reference)),
    detachAttachments: (ids: readonly string[]) => choose(withoutIds(selectableAttachments.value, ids)),
    /** The choice becomes these, all selected. Kinds that were not offered stay as they are. Answers whether that is stored. */
    updateAttachments(chosen: readonly AttachmentRow[], types?: readonly AttachmentType[]): Promise<boolean> {
      keep(chosen)
      const staying = types ? selectableAttachments.value.filter(({ id }) => rows.has(id) && !types.includes(rows.get(id)!.type)) : []
      return choose([...staying, ...chosen.map(({ id }) => ({ id, isSelected: true }))])
    },
    getAttachmentSelectionRevision: ({ id }: { id: string }) => revisions.get(id) ?? 0,
    /** For after a prompt. What was selected again meanwhile stays selected. */
    clearAttachmentsSelection(
      { attachmentIds, expectedSelectionRevisions = {} }: { attachmentIds?: readonly string[], expectedSelectionRevisions?: Record<string, number> } = {},
    ) {
      const isUnchanged = (id: string) => expectedSelectionRevisions[id] === undefined || expectedSelectionRevisions[id] === revisions.get(id)
      return choices.load(
        'attachments',
        selectableAttachments.value.map(reference =>
          (attachmentIds?.includes(reference.id) ?? true) && isUnchanged(reference.id) ? { ...reference, isSelected: false } : reference,
        ),
      )
    },
  }
})

export type SplitAttachmentsStore = ReturnType<typeof useOwnerStore>

export const useSplitAttachmentsStore = (ownerId: string): { attachmentsStore: SplitAttachmentsStore } => ({ attachmentsStore: useOwnerStore(ownerId) })

import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import type { ModelSquadTask } from '#ui/models/squad/modelSquadStore.ts'
import type { AttachmentMetadataDraft } from './derivedMetadata.ts'
import type { DescribingOutcome } from './describeInTurn.ts'
import { readonly, ref } from 'vue'
import { runJob } from '#ui/core/background/jobs.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatSentences } from '#ui/core/i18n/languageFormats.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { fetchAttachmentsByIds, updateAttachmentProcessingState } from '#ui/data/attachments/attachments.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useModelSquadStore } from '#ui/models/squad/modelSquadStore.ts'
import { DEFAULT_TAG_COUNT } from './derivedMetadata.ts'
import { describeAttachment, needsVision } from './describeAttachment.ts'
import { describeInTurn } from './describeInTurn.ts'

export const MIN_TAG_COUNT = 1
export const MAX_TAG_COUNT = 20

const PICTURES = 'attachmentsImageMetadataProcessing' satisfies ModelSquadTask
const DOCUMENTS = 'attachmentsDocumentMetadataProcessing' satisfies ModelSquadTask

interface MetadataBatchResult {
  processedCount: number
  failedCount: number
  skippedCount: number
  /** False when another batch was running or there was nothing to do. */
  started: boolean
  /** A model was missing that the caller insists on. */
  aborted: boolean
}

interface BatchOptions {
  /** Gets the first attachment that no model can describe. */
  onMissingModel?: (attachment: AttachmentRow, task: ModelSquadTask) => void
  requireAllModels?: boolean
}

const TOAST_LIFE_MS = 3500

const isRunning = ref(false)
export const isProcessingAttachments = readonly(isRunning)

async function loadAttachmentMetadataTagCountSetting(): Promise<number> {
  const count = Math.round(Number(await useSettingsStore().findSetting(SETTINGS_KEYS.ATTACHMENTS_STUDIO.METADATA_TAG_COUNT, String(DEFAULT_TAG_COUNT))))
  return Number.isFinite(count) ? Math.min(MAX_TAG_COUNT, Math.max(MIN_TAG_COUNT, count)) : DEFAULT_TAG_COUNT
}

async function isAutoProcessMetadataOnUploadEnabled(): Promise<boolean> {
  return await useSettingsStore().findSetting(SETTINGS_KEYS.ATTACHMENTS_STUDIO.AUTO_PROCESS_METADATA_ON_UPLOAD, '1') === '1'
}

const metadataTaskOf = (attachment: Pick<AttachmentRow, 'type' | 'metadata'>): ModelSquadTask => needsVision(attachment) ? PICTURES : DOCUMENTS

/** The model for this kind of attachment, or that for the other kind if it can do the work. A model that is gone is not replaced: the user chooses who gets files. */
async function resolveAttachmentProcessingModel(attachment: Pick<AttachmentRow, 'type' | 'metadata'>): Promise<ModelInfo | undefined> {
  const registry = useLanguageModelsRegistryStore()
  await registry.ensureInferenceProvidersReady()
  const own = metadataTaskOf(attachment)
  for (const task of [own, own === PICTURES ? DOCUMENTS : PICTURES] as const) {
    const { assignment, hadInvalidAssignment } = await useModelSquadStore().findModelSquadAssignmentWithValidation(task)
    if (hadInvalidAssignment)
      return undefined
    const modelInfo = assignment?.modelInfo
    const model = modelInfo && registry.findModelAndProvider({ modelId: modelInfo.id, providerId: modelInfo.providerId }).model
    if (model && (!needsVision(attachment) || model.metadata.purpose?.vision))
      return modelInfo
  }
  return undefined
}

/** What somebody has written since the run began, or since the file was added, stays as it was written. */
function withoutWritten(description: AttachmentMetadataDraft, before: AttachmentRow, now: AttachmentRow | undefined): Partial<AttachmentMetadataDraft> {
  const isWritten = (field: keyof AttachmentMetadataDraft) => now && JSON.stringify(before[field]) !== JSON.stringify(now[field])
  return Object.fromEntries(Object.entries(description).filter(([field]) => !isWritten(field as keyof AttachmentMetadataDraft)))
}

/** Answers whether the attachment was described; a stopped run leaves it as it was. */
async function processAttachment(attachment: AttachmentRow, modelInfo: ModelInfo, maxTags: number, signal: AbortSignal): Promise<DescribingOutcome> {
  const { id: attachmentId, processingStatus, processedAt } = attachment
  const setState = async (state: Omit<Parameters<typeof updateAttachmentProcessingState>[0], 'attachmentId'>) =>
    (await updateAttachmentProcessingState({ attachmentId, ...state })).unwrap()
  const findRow = async () => (await fetchAttachmentsByIds([attachmentId])).unwrap(([row]) => row ?? 'deleted', () => undefined)
  if (await findRow() === 'deleted')
    return 'skipped'
  await setState({ processingStatus: 'processing' })
  try {
    const slug = useWorkspacesStore().activeWorkspace?.slug
    if (!slug)
      throw new Error('No active workspace')
    const description = await describeAttachment({ attachment, slug, maxTags, signal, ask: { modelInfo } })
    signal.throwIfAborted()
    const now = await findRow()
    if (now === 'deleted')
      return 'skipped'
    await setState({ processingStatus: 'processed', ...withoutWritten(description, attachment, now), extras: { processingErrorMessage: undefined } })
    return 'processed'
  }
  catch (error) {
    // The batch goes on after a failure.
    if (await findRow() === 'deleted')
      return 'skipped'
    if (signal.aborted) {
      await setState({
        processingStatus: processingStatus === 'processing' ? 'notProcessed' : processingStatus,
        processedAt: processingStatus === 'processed' ? processedAt : null,
      })
      return 'skipped'
    }
    logError('Failed to process attachment', attachment.name, error)
    await setState({
      processingStatus: 'failed',
      extras: { processingErrorMessage: (error instanceof Error && error.message) || 'Failed to process attachment' },
    })
    return 'failed'
  }
}

/** Has models describe attachments, one after the other. One batch runs at a time; the list of jobs shows and stops it. */
export async function processAttachmentMetadataBatch(
  attachments: readonly AttachmentRow[],
  { onMissingModel, requireAllModels = false }: BatchOptions = {},
): Promise<MetadataBatchResult> {
  const result: MetadataBatchResult = { processedCount: 0, failedCount: 0, skippedCount: 0, started: false, aborted: false }
  if (attachments.length === 0 || isRunning.value)
    return result
  isRunning.value = true
  result.started = true
  try {
    const models = new Map<ModelSquadTask, ModelInfo | undefined>()
    for (const attachment of attachments) {
      const task = metadataTaskOf(attachment)
      if (!models.has(task))
        models.set(task, await resolveAttachmentProcessingModel(attachment))
    }
    const modelOf = (attachment: AttachmentRow) => models.get(metadataTaskOf(attachment))
    const withoutModel = attachments.find(attachment => !modelOf(attachment))
    if (withoutModel)
      onMissingModel?.(withoutModel, metadataTaskOf(withoutModel))
    if (withoutModel && requireAllModels)
      return { ...result, aborted: true }

    const able = attachments.filter(modelOf)
    result.skippedCount = attachments.length - able.length
    if (able.length === 0)
      return result
    const maxTags = await loadAttachmentMetadataTagCountSetting()
    await runJob({ name: t('attachments.metadataProcessing.job', {}, able.length), leaving: 'stop' }, async ({ signal, report }) => {
      let done = 0
      await describeInTurn(able, signal, (attachment, ownSignal) => {
        report({ progress: done / able.length, detail: attachment.name })
        return processAttachment(attachment, modelOf(attachment)!, maxTags, ownSignal)
      }, (outcome) => {
        done++
        result[`${outcome}Count`]++
      })
    })
    return result
  }
  finally {
    isRunning.value = false
    // Goes on with the files that were added during this run.
    void queueNewAttachments([])
  }
}

/** New attachments that wait to be described, as they were added. */
const waiting = new Map<string, AttachmentRow>()
const isDraining = ref(false)
/** Attachments of which the user is told when they could not be described. */
const awaited = new Set<string>()

async function tellFailures(): Promise<void> {
  const ids = [...awaited]
  awaited.clear()
  const rows = (await fetchAttachmentsByIds(ids)).unwrap(found => found, () => [])
  const countOf = (status: AttachmentRow['processingStatus']) => rows.filter(({ processingStatus }) => processingStatus === status).length
  const count = countOf('failed')
  if (count > 0) {
    const detail = formatSentences([
      t('studio3.context.messages.processedDetail', {}, countOf('processed')),
      t('studio3.context.messages.failedDetail', { count }),
    ])
    useAppToast().add({ severity: 'warn', summary: t('studio3.context.messages.someNotProcessed'), detail, life: TOAST_LIFE_MS })
  }
}

/** Describes new attachments in the background when the user has it so; sounds and those without a model are left alone. */
export async function queueNewAttachments(attachments: readonly AttachmentRow[], { tellsFailures = false } = {}): Promise<void> {
  attachments.filter(({ metadata }) => !metadata?.type?.startsWith('audio/')).forEach((row) => {
    waiting.set(row.id, row)
    tellsFailures && awaited.add(row.id)
  })
  if (isDraining.value || isRunning.value)
    return
  isDraining.value = true
  try {
    while (waiting.size > 0) {
      const rows = [...waiting.values()]
      waiting.clear()
      if (await isAutoProcessMetadataOnUploadEnabled())
        await processAttachmentMetadataBatch(rows)
    }
  }
  catch (error) {
    logError('Failed to auto-process attachment metadata', error)
    if (awaited.size > 0)
      useAppToast().add({ severity: 'error', summary: t('studio3.context.messages.processFailed'), detail: (error as Error).message, life: TOAST_LIFE_MS })
  }
  finally {
    isDraining.value = false
    await tellFailures()
  }
}

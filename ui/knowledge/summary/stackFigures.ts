/*
 * Turns the stored settings, compose statistics and privacy figures of a stack into rows of
 * translated names and values, and into numbers for a chart. The functions keep no state and leave
 * their input as it is. kindFigures prepares the list that totalFigures adds up, while the
 * functions that return Words each read their own part of a stack or its analytics. Missing
 * settings and figures mostly fall back to defaults or zero, so older or partial records can still
 * be shown.
 */
import type { KnowledgeStackPiiAnalytics } from '#shared/channels/knowledgeStore.ts'
import type { KnowledgeStackComposeStats, KnowledgeStackItem } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatByteSize, formatNotes, formatNumber } from '#ui/core/i18n/languageFormats.ts'
import { DEFAULT_EMBEDDING_MODEL_PROVIDER_ID, defaultComposeSettings } from '../records/composeSettings.ts'
import { ITEM_LISTS } from '../records/knowledgeStacks.ts'
import { fillQuerySettingsDefaults, knowledgeStackQueryDefaults } from '../retrieval/querySettings.ts'

/** A setting or figure with its name. */
export type Words = [name: string, value: string][]

/** "0ms", "1000ms", "1.00s" */
export function formatDuration(ms = 0): string {
  // Exactly 1000 stays in milliseconds; 1001 becomes 1.001 and reads "1.00s". The number of digits
  // is both minimum and maximum, so seconds keep their two decimals. A missing time counts as 0.
  const [value, unit, digits] = ms > 1000 ? [ms / 1000, 'second', 2] as const : [Math.round(ms), 'millisecond', 0] as const
  return formatNumber(value, { style: 'unit', unit, unitDisplay: 'narrow', minimumFractionDigits: digits, maximumFractionDigits: digits, useGrouping: false })
}

/** "90 min", "100 hr" */
export function formatReadingTime(minutes = 0): string {
  // Hours begin at 120 minutes, and rounding comes after the unit is chosen: 119.6 reads as 120
  // minutes, 150 as 3 hours.
  const [value, unit] = minutes < 120 ? [minutes, 'minute'] : [minutes / 60, 'hour']
  return formatNumber(Math.round(value), { style: 'unit', unit })
}

/**
 * A whole of zero gives 0 instead of a division by zero. The result is not capped: a part larger
 * than the whole gives more than 100.
 */
export const percentOf = (part: number, whole: number): number => whole > 0 ? Math.round(100 * part / whole) : 0

export interface KindFigures { kind: string, count: number, totalChunks: number, availableChunks: number, skippedChunks: number }

/** The kinds with the most chunks first. The files of folders count as files. */
export function kindFigures({ breakdown = {} }: KnowledgeStackComposeStats): KindFigures[] {
  // toSorted works on a copy, and kinds with equally many chunks keep the order of the breakdown.
  // Without a breakdown the list is empty.
  return Object.entries(breakdown).map(([kind, figures]) => ({ kind, ...figures })).toSorted((a, b) => b.totalChunks - a.totalChunks)
}

export function totalFigures(kinds: readonly KindFigures[]): Omit<KindFigures, 'kind'> {
  // A field that is missing at run time counts as 0; otherwise one gap would turn the whole sum
  // into NaN.
  const sum = (field: keyof Omit<KindFigures, 'kind'>) => kinds.reduce((total, figures) => total + (figures[field] ?? 0), 0)
  return { count: sum('count'), totalChunks: sum('totalChunks'), availableChunks: sum('availableChunks'), skippedChunks: sum('skippedChunks') }
}

/**
 * The keys are both the names of the timings and the ends of the translation keys. Their order is
 * the order of the segments, and a timing that is not listed here gets no segment.
 */
const STAGES = {
  loadingItemsMs: 'bg-blue-400',
  splittingChunksMs: 'bg-purple-400',
  embeddingChunksMs: 'bg-green-400',
  fileReadingMs: 'bg-yellow-400',
  databaseWriteMs: 'bg-orange-400',
  composingStackMs: 'bg-slate-400',
}

/** Several sources are read at once, so their times together may be more than the whole: each stage gets its share of that. */
export function timingSegments(timings: Record<string, number> = {}) {
  const sum = Object.keys(STAGES).reduce((sum, stage) => sum + (timings[stage] ?? 0), 0)
  // Stages of 30 and 10 ms in a total of 20 give a scale of 0.5, so 15 and 5. The limit of 1 keeps
  // a longer total from stretching the stages, and a missing or zero total means no scaling. If no
  // stage took time, the division gives NaN or Infinity, and the filter below then drops the
  // segments.
  const scale = Math.min(1, (timings.totalMs || sum) / sum)
  return Object.entries(STAGES)
    .map(([stage, fillClass]) => ({ label: t(`knowledgeStack.summary.stages.${stage}`), value: (timings[stage] ?? 0) * scale, fillClass }))
    .filter(({ value }) => Math.round(value) > 0)
}

export function composeWords({ composeSettings }: KnowledgeStackRow): Words {
  // The merge is shallow: a stored advanced object replaces the default one as a whole, so its
  // fields may be missing and need their own fallbacks below.
  const { embeddingModel, chunkingMethod, chunkSize, chunkOverlapping, chunkSizesToIgnore, advanced } = { ...defaultComposeSettings, ...composeSettings }
  // The three sizes mean nothing when a file is kept as one chunk, so the method "file" shows them
  // as not applicable. The last argument is the plain number, by which the translation picks its
  // plural form.
  const characters = (count = 0) =>
    chunkingMethod === 'file' ? t('knowledgeStack.summary.notApplicable') : t('knowledgeStack.summary.characters', { count: formatNumber(count) }, count)
  return [
    [
      t('knowledgeStack.settings.model'),
      embeddingModel?.providerId === DEFAULT_EMBEDDING_MODEL_PROVIDER_ID
        ? t('knowledgeStack.settings.onThisDevice')
        : embeddingModel?.id ?? t('knowledgeStack.querySettings.noModel'),
    ],
    [t('knowledgeStack.settings.method'), t(`knowledgeStack.settings.methods.${chunkingMethod}`)],
    [t('knowledgeStack.settings.chunkSize'), characters(chunkSize)],
    [t('knowledgeStack.settings.overlap'), characters(chunkOverlapping)],
    [t('knowledgeStack.settings.shortest'), characters(chunkSizesToIgnore)],
    [t('knowledgeStack.settings.streamFrom'), formatByteSize(advanced?.sentenceStreamingThresholdBytes ?? 0)],
    [t('knowledgeStack.settings.persistEvery'), formatNumber(advanced?.persistEveryItems ?? 0)],
    [t('knowledgeStack.settings.batchSize'), formatNumber(advanced?.chunkInsertBatchSize ?? 0)],
  ]
}

export function queryWords({ querySettings }: KnowledgeStackRow): Words {
  // Gaps in the stored settings are filled first, so the rows show the values after defaults. The
  // level found below relies on the thresholds being listed from lowest to highest, because the
  // last one reached wins; a value under them all reads as low.
  const { searchType, numberOfChunks, similarityThreshold, rerankModel, mode, promptPrefix, fullContentContextLimit, synthesizePrompt, enablePiiScrubbing }
    = fillQuerySettingsDefaults(querySettings)
  // A threshold bears the name of the highest level that it reaches.
  const level = Object.entries(knowledgeStackQueryDefaults.similarityThreshold).findLast(([, least]) => similarityThreshold >= least)?.[0] ?? 'low'
  // Only the words differ by the flag; both settings that are switches share them.
  const onOrOff = (isOn: boolean) => t(`knowledgeStack.summary.${isOn ? 'active' : 'inactive'}`)
  return [
    [t('knowledgeStack.querySettings.searchType'), t(`knowledgeStack.querySettings.searchTypes.${searchType}`)],
    [t('knowledgeStack.querySettings.numberOfChunks'), formatNumber(numberOfChunks)],
    [t('knowledgeStack.similarityThreshold'), t(`knowledgeStack.querySettings.similarityThreshold.${level}`)],
    [t('knowledgeStack.querySettings.rerankModel'), rerankModel === 'none' ? t('knowledgeStack.querySettings.noModel') : rerankModel],
    [t('knowledgeStack.querySettings.mode'), t(`knowledgeStack.querySettings.modes.${mode}`)],
    [t('knowledgeStack.querySettings.promptPrefix'), t(`knowledgeStack.summary.${promptPrefix ? 'ownPrefix' : 'guidedPrefix'}`)],
    [
      t('knowledgeStack.querySettings.wholeDocuments'),
      fullContentContextLimit ? formatNumber(fullContentContextLimit) : t('knowledgeStack.querySettings.noDocuments'),
    ],
    [t('knowledgeStack.querySettings.synthesizePrompt'), onOrOff(synthesizePrompt)],
    [t('pii.scrubbing.title'), onOrOff(enablePiiScrubbing)],
  ]
}

/** How the sources are kept: how they follow what they come from, how many are locked or left out of searches, and of which kinds. */
export function careWords(stack: KnowledgeStackRow): Words {
  // Puts the sources of the separate lists into one, each with the translated name of its list, so
  // that they can be counted together and still be told apart.
  const items = ITEM_LISTS.flatMap(list =>
    ((stack[list] ?? []) as KnowledgeStackItem[]).map(item => ({ ...item, kind: t(`knowledgeStack.kinds.${list}.label`) })),
  )
  /** "Files 2, Notes 1" */
  const tally = <T>(counted: readonly T[], nameOf: (item: T) => string) =>
    formatNotes([...Map.groupBy(counted, nameOf)].map(([name, group]) => `${name} ${formatNumber(group.length)}`))
  // Gives the share of the total, and names the kinds only if something matches. With 5 sources of
  // which 2 files match, the share is 2 of 5, followed by the tally of 2 files.
  const count = (matches: (item: KnowledgeStackItem) => boolean) => {
    const matching = items.filter(matches)
    const share = t('knowledgeStack.summary.ofTotal', { count: formatNumber(matching.length), total: formatNumber(items.length) })
    return matching.length > 0 ? t('labelled', { label: share, value: tally(matching, ({ kind }) => kind) }) : share
  }
  // An empty or missing list gives no row at all, where the counts below are shown even at zero. A
  // source without a mode counts under the default given by the caller.
  const modes = (list: 'files' | 'folders', modeOf: (item: { loadMode?: string, watchMode?: string }) => string): Words => stack[list]?.length
    ? [[t(`knowledgeStack.kinds.${list}.label`), tally(stack[list], item => t(`knowledgeStack.modes.${modeOf(item)}.label`))]]
    : []
  return [
    ...modes('files', ({ loadMode = 'dynamic' }) => loadMode),
    ...modes('folders', ({ watchMode = 'manual' }) => watchMode),
    [t('knowledgeStack.status.lockedTemporary'), count(({ processingStatus }) => processingStatus === 'lockedTemporary')],
    [t('knowledgeStack.status.lockedPermanent'), count(({ processingStatus }) => processingStatus === 'lockedPermanent')],
    [t('knowledgeStack.ignored'), count(({ ignored }) => Boolean(ignored))],
  ]
}

/** How much of the stack was cleared of personal data, and what that took away. */
export function privacyWords(
  { totalChunks, scrubbedChunks, scrubCoveragePercentage, totalOriginalSize, totalScrubbedSize }: KnowledgeStackPiiAnalytics,
): Words {
  // The level is chosen from the rounded number, so it agrees with the percentage shown: 69.5
  // becomes 70 and reaches the middle level, while 0.4 becomes 0 and counts as not scrubbed.
  const coverage = Math.round(scrubCoveragePercentage)
  const level = coverage >= 90 ? 'wellProtected' : coverage >= 70 ? 'partiallyProtected' : coverage > 0 ? 'limitedProtection' : 'notEnabled'
  // Placeholders can make a text longer than it was; such growth counts as 0 percent removed. From
  // 100 to 85 characters gives 15, which is just enough for a moderate reduction.
  const percentage = percentOf(Math.max(0, totalOriginalSize - totalScrubbedSize), totalOriginalSize)
  const impact = percentage >= 40 ? 'significantReduction' : percentage >= 15 ? 'moderateReduction' : percentage > 0 ? 'minimalReduction' : 'noContentChange'
  return [
    [
      t('knowledgeStack.summary.privacy.scrubbed'),
      t('knowledgeStack.summary.ofTotal', { count: formatNumber(scrubbedChunks), total: formatNumber(totalChunks) }),
    ],
    [
      t('knowledgeStack.summary.privacy.coverage'),
      formatNotes([formatNumber(coverage / 100, { style: 'percent' }), t(`knowledgeStack.summary.privacy.levels.${level}`)]),
    ],
    [t('knowledgeStack.summary.privacy.impact'), t(`knowledgeStack.summary.privacy.impacts.${impact}`, { percentage })],
    [t('knowledgeStack.summary.privacy.sizes'), `${formatNumber(totalOriginalSize)} → ${formatNumber(totalScrubbedSize)}`],
  ]
}

/** Stands in place of a model where something was taken from a conversation that does not tell its model, or drawn on a picture from elsewhere. */
export const NO_MODEL = { seeded: 'seeded', annotation: 'annotation' }

/** One output of a session. What it shows is an attachment of the library. */
export interface MediaStudioHistoryItem {
  id: string
  attachmentId: string
  /** One of `NO_MODEL` where no model is known. */
  modelId: string
  providerId: string
  prompt: string
  /** In milliseconds. */
  createdAt: number
  /** Outputs of one press of Generate share it; it begins with 1. */
  generationIndex: number
  orderInGeneration: number
  /** The title without the version. */
  displayName: string
  version: number
  outputType: 'image' | 'video'
  /** What the model said beside the output. */
  responseText?: string
  /** The picture that this drawn-on copy stands for in the tray, where that one stays until the user removes it. */
  copyOf?: string
}

/** An output that has no place in its session yet. */
export type NewOutput = Omit<MediaStudioHistoryItem, 'generationIndex' | 'orderInGeneration'>

export type FrameRole = 'start' | 'end'

/** An attachment for the next prompt, as it is stored. While the session is open, the attachments of its split count instead. */
interface MediaStudioContextItem {
  id: string
  enabled: boolean
  source: 'attachment' | 'history'
  videoFrameRole?: FrameRole
}

/** What a service answers to the order of a video, and is asked with for it, perhaps by a later page. */
export type VideoJob = Partial<Record<string, string>>

export interface MediaStudioRun {
  startedAt: number
  modelId: string
  providerId: string
  count?: number
  /** Sent with the prompt. */
  attachments?: { id: string, role?: FrameRole }[]
  /** The job of a video that is still being made. */
  job?: VideoJob
}

export interface MediaStudioPromptEntry {
  id: string
  prompt: string
  /** The last output of this prompt. */
  historyAttachmentId?: string
  responseText?: string
  /** Set as long as the run goes on. In a stored session, it tells of a run that was cut off by the end of the program. */
  run?: MediaStudioRun
}

export interface MediaStudioState {
  /** Oldest first. */
  history: MediaStudioHistoryItem[]
  /** The outputs of the latest run. */
  activeImageIds: string[]
  /** What is on the stage. */
  spotlightImageIds: string[]
  additionalContext: MediaStudioContextItem[]
  keepLatestOutputOnlyInContext: boolean
  promptHistory: MediaStudioPromptEntry[]
  promptInput: string
  selectedModelKeys: string[]
  comparisonImageIds: string[]
  imagesPerModel: number
}

type Saved = Record<string, unknown>

const listIn = <T>(saved: Saved, key: keyof MediaStudioState): T[] => Array.isArray(saved[key]) ? saved[key] as T[] : []

function readContextItem({ id, enabled, source, videoFrameRole }: Saved): MediaStudioContextItem[] {
  if (typeof id !== 'string' || !id)
    return []
  const role = videoFrameRole === 'start' || videoFrameRole === 'end' ? { videoFrameRole } as const : {}
  return [{ id, enabled: enabled === true, source: source === 'history' ? 'history' : 'attachment', ...role }]
}

/** How many outputs are asked for: at least one, whatever is stored or typed. */
export const outputCount = (value: unknown): number => Math.max(1, Math.floor(Number(value)) || 1)

/** A state as it was stored, by whatever version; without one, that of a new session. */
export function readMediaState(saved: Saved | null | undefined = {}): MediaStudioState {
  const stored = saved ?? {}
  const activeImageIds = listIn<string>(stored, 'activeImageIds')
  return {
    history: listIn(stored, 'history'),
    activeImageIds,
    spotlightImageIds: Array.isArray(stored.spotlightImageIds) ? stored.spotlightImageIds : [...activeImageIds],
    additionalContext: listIn<Saved | null>(stored, 'additionalContext').flatMap(item => readContextItem(item ?? {})),
    keepLatestOutputOnlyInContext: stored.keepLatestOutputOnlyInContext === true,
    promptHistory: listIn(stored, 'promptHistory'),
    promptInput: typeof stored.promptInput === 'string' ? stored.promptInput : '',
    selectedModelKeys: listIn(stored, 'selectedModelKeys'),
    comparisonImageIds: listIn(stored, 'comparisonImageIds'),
    imagesPerModel: outputCount(stored.imagesPerModel),
  }
}

/** The outputs of the latest run. */
export function lastOutputs(history: readonly MediaStudioHistoryItem[]): string[] {
  return history.filter(({ generationIndex }) => generationIndex === history.at(-1)?.generationIndex).map(({ attachmentId }) => attachmentId)
}

/** Removes outputs. When none is left on the stage, the latest ones are shown. */
export function removeOutputs(state: MediaStudioState, ids: readonly string[]): void {
  const isLeft = (id: string) => !ids.includes(id)
  const wasShown = !state.spotlightImageIds.every(isLeft)
  state.history = state.history.filter(({ attachmentId }) => isLeft(attachmentId))
  for (const list of ['activeImageIds', 'spotlightImageIds', 'comparisonImageIds'] as const)
    state[list] = state[list].filter(isLeft)
  if (wasShown && state.spotlightImageIds.length === 0)
    state.spotlightImageIds = lastOutputs(state.history)
}

/** Puts outputs that belong together at the end, wherever that is by now: others may have come while they were made. */
export function addGeneration({ history }: Pick<MediaStudioState, 'history'>, outputs: readonly NewOutput[]): MediaStudioHistoryItem[] {
  const generationIndex = (history.at(-1)?.generationIndex ?? 0) + 1
  const added = outputs.map((output, orderInGeneration) => ({ ...output, generationIndex, orderInGeneration }))
  history.push(...added)
  return added
}

import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { FrameRole, MediaStudioState, NewOutput } from './mediaState.ts'
import { watchDebounced } from '@vueuse/core'
import { effectScope, reactive, watch } from 'vue'
import { createOrder } from '#shared/createOrder.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useSplitPrompt } from '#ui/chat/session/splitState.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { copyRecord } from '#ui/core/json.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { fetchAttachmentsByIds } from '#ui/data/attachments/attachments.ts'
import { fetchConversationTextChatSplitById, updateConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'
import { lastOutputs, readMediaState, removeOutputs } from './mediaState.ts'
import { takeInCutRun } from './takeInCutRun.ts'

/** A file that has arrived while others are still being made. */
interface ArrivedFile { url: string, isVideo: boolean }

export interface MediaRun {
  prompt: string
  modelName: string
  makesVideos: boolean
  count: number
  startedAt: number
  arrived: ArrivedFile[]
  /** Attachments between which a video is made. */
  frames: Partial<Record<FrameRole, string>>
  stop: () => void
}

/** Why something is missing, shown beside what the same run has given. */
export interface RunFailure { message: string, outputIds: string[] }

/** A model's answer in words, beside an output or in place of one. */
interface SpokenAnswer { text: string, modelName: string, attachmentId?: string }

/** All that is known of the studio in one split. It outlives the screen, so that a run goes on while another conversation is open. */
export interface MediaSession {
  readonly splitId: string
  conversationId: string
  readonly state: MediaStudioState
  isHydrated: boolean
  /** From the first press of Generate, also while nothing is on its way yet. */
  isGenerating: boolean
  run?: MediaRun
  /** The stage shows what is being made, and not an earlier output. */
  isRunShown: boolean
  failure?: RunFailure
  /** The output in front of the others on the stage. */
  spotlightAttachmentId?: string
  isComparing: boolean
  answer?: SpokenAnswer
  frameRoles: Partial<Record<string, FrameRole>>
}

interface Kept { session: MediaSession, persist: () => Promise<void>, end: () => void, hydration?: Promise<void> }

const WRITE_DELAY_MS = 500
/** A plain map: whatever belongs to a split's own state ends when another conversation opens. */
const sessions = new Map<string, Kept>()

function open(splitId: string): Kept {
  const chat = useActiveTextConversationSession()
  const scope = effectScope(true)
  const session: MediaSession = reactive({
    splitId,
    conversationId: chat.activeConversation.id,
    state: readMediaState(),
    isHydrated: false,
    isGenerating: false,
    isRunShown: false,
    isComparing: false,
    frameRoles: {},
  })

  const findSplit = () => chat.availableSplits.find(({ id }) => id === splitId)

  /** A split that was left has lost its attachments. */
  function takeDownContext(): void {
    if (!findSplit() && !session.isGenerating)
      return
    const outputIds = session.state.history.map(({ attachmentId }) => attachmentId)
    session.state.additionalContext = (useSplitChoices(splitId).chosen.attachments ?? []).map(({ id, isSelected }) => ({
      id,
      enabled: isSelected === true,
      source: outputIds.includes(id) ? 'history' : 'attachment',
      ...session.frameRoles[id] && { videoFrameRole: session.frameRoles[id] },
    }))
  }

  let written = ''
  async function write(): Promise<void> {
    // What is stored was not read yet, and would be lost.
    if (!session.isHydrated)
      return
    takeDownContext()
    const imageStudioState = copyRecord({ ...session.state, promptInput: useSplitPrompt(splitId).value })
    const json = JSON.stringify(imageStudioState)
    if (json === written)
      return
    const split = findSplit()
    const stored = split
      ? await chat.setChatSplitAttributesByKey(splitId, 'extras', { ...split.extras, imageStudioState: { ...imageStudioState } })
      : (await updateConversationTextChatSplit(splitId, { extras: { imageStudioState: { ...imageStudioState } } })).isOk
    if (stored)
      written = json
  }
  /** Writes one after the other, so that the last state stays. */
  const inOrder = createOrder()
  const persist = () => inOrder(write).catch(error => logError('The state of a media session was not stored', error))

  scope.run(() => {
    watchDebounced(() => session.isHydrated && [session.state, session.frameRoles, useSplitPrompt(splitId).value], isHydrated => isHydrated && void persist(), {
      deep: true,
      debounce: WRITE_DELAY_MS,
    })
    // The id is kept when the user opens another conversation.
    watch(() => findSplit()?.conversationId, id => session.conversationId = id ?? session.conversationId, { immediate: true })
  })
  return { session, persist, end: () => scope.stop() }
}

function find(splitId: string): Kept {
  const kept = sessions.get(splitId) ?? open(splitId)
  sessions.set(splitId, kept)
  return kept
}

export const getImageStudioSplitUiState = (splitId: string): MediaSession => find(splitId).session

/** Stores the session as it is now; what has not changed costs nothing. */
export const persistMediaStudioState = async ({ splitId }: MediaSession): Promise<void> => sessions.get(splitId)?.persist()

/** Puts outputs on the stage, the given one in front. */
export function showOutputs(session: MediaSession, ids: readonly string[], frontId = ids[0]): void {
  session.state.spotlightImageIds = [...ids]
  session.spotlightAttachmentId = frontId
  session.isRunShown = false
}

/** Removes outputs that the user does not want any more, or whose attachments are gone. */
export function forgetOutputs(session: MediaSession, ids: readonly string[]): void {
  removeOutputs(session.state, ids)
  if (ids.includes(session.spotlightAttachmentId ?? ''))
    session.spotlightAttachmentId = session.state.spotlightImageIds[0]
  if (ids.includes(session.answer?.attachmentId ?? ''))
    session.answer = undefined
}

/** Outputs whose attachments are still in the library; all, if that cannot be read. */
export async function keepExisting<T extends NewOutput>(outputs: readonly T[]): Promise<T[]> {
  const existing = (await fetchAttachmentsByIds(outputs.map(({ attachmentId }) => attachmentId))).unwrap(rows => rows.map(({ id }) => id), () => undefined)
  return outputs.filter(({ attachmentId }) => existing?.includes(attachmentId) ?? true)
}

/** The version before this one kept in the state alone what goes along with the next prompt. Models take no videos. */
async function findContext({ activeImageIds, additionalContext }: MediaStudioState): Promise<AttachmentReference[]> {
  const rows = (await fetchAttachmentsByIds([...activeImageIds, ...additionalContext.map(({ id }) => id)])).unwrap(rows => rows, () => [])
  return rows.filter(({ metadata }) => !metadata?.type?.startsWith('video/')).map(({ id }) => ({
    id,
    isSelected: activeImageIds.includes(id) || additionalContext.some(item => item.id === id && item.enabled),
  }))
}

async function hydrate(session: MediaSession): Promise<void> {
  const split = useActiveTextConversationSession().availableSplits.find(({ id }) => id === session.splitId)
  if (session.isHydrated || !split)
    return
  const state = readMediaState(split.extras?.imageStudioState)
  const existing = await keepExisting(state.history)
  const gone = state.history.filter(output => !existing.includes(output))
  const context = await findContext(state)
  const recovered = await takeInCutRun(session, state)
  // Keeps the object, since the screen holds on to it.
  Object.assign(session.state, state)
  session.frameRoles = Object.fromEntries(state.additionalContext.flatMap(({ id, videoFrameRole }) => videoFrameRole ? [[id, videoFrameRole]] : []))
  forgetOutputs(session, gone.map(({ attachmentId }) => attachmentId))
  const choices = useSplitChoices(session.splitId)
  // From a list that is there, the user may have taken something.
  if (choices.chosen.attachments === null && context.length > 0)
    void choices.load('attachments', context)
  const shown = session.state.spotlightImageIds
  showOutputs(session, recovered ? recovered.outputIds : shown.length > 0 ? shown : lastOutputs(session.state.history))
  session.failure = recovered
  const prompt = useSplitPrompt(session.splitId)
  prompt.value ||= state.promptInput
  session.isHydrated = true
}

/** Brings a stored session back, once while the page lives: from then on what is in memory is newer. */
export function hydrateMediaStudioState(session: MediaSession): Promise<void> {
  const kept = find(session.splitId)
  return kept.hydration ??= hydrate(session).finally(() => kept.hydration = undefined)
}

/** Forgets an output even if its session is closed: then only the stored row knows it. */
export async function forgetStoredOutput(splitId: string, attachmentId: string): Promise<void> {
  const kept = sessions.get(splitId)
  await kept?.hydration
  if (kept?.session.isHydrated) {
    forgetOutputs(kept.session, [attachmentId])
    return kept.persist()
  }
  const state = readMediaState((await fetchConversationTextChatSplitById(splitId)).unwrap()?.extras?.imageStudioState)
  removeOutputs(state, [attachmentId])
  await Result.orThrow(updateConversationTextChatSplit(splitId, { extras: { imageStudioState: { ...state } } }))
}

onDeleted('attachment', ids => sessions.forEach(({ session }) => forgetOutputs(session, ids)))

function drop(isGone: (session: MediaSession) => boolean): void {
  for (const [splitId, { session, end }] of sessions) {
    if (!isGone(session))
      continue
    end()
    sessions.delete(splitId)
  }
}
onDeleted('split', ids => drop(({ splitId }) => ids.includes(splitId)))
// When a conversation is deleted, its splits are not reported.
onDeleted('conversation', ids => drop(({ conversationId }) => ids.includes(conversationId)))

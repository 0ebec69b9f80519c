import type { PersonaRow } from '#ui/data/schema/schema.ts'
import type { TurnstileLifecycle } from '../../split/splitServices.ts'
import type { MessageNode } from '../../tree/messageNode.ts'
import type { SendRequest } from '../sendRequest.ts'
import type { SplitSending } from '../splitSending.ts'
import type { SubmissionRequest } from '../submissionRequest.ts'
import type { SplitPersona } from './personaAnswers.ts'
import type { Speakers } from './speakers.ts'
import { nextTick } from 'vue'
import { ASSISTANT_ROLE, ROOT_NODE_PREFIX, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { useNotificationLogger } from '#ui/data/notifications/notificationLogger.ts'
import { restoreIfArchived } from '../../conversationActions/restoreIfArchived.ts'
import { examplesOf, extrasOfPersona, messageWindowOf, modelOfPersona, personaContextOf } from './personaSettings.ts'
import { usePromptBeforePersona } from './promptBeforePersona.ts'

export interface PersonaSendRequest extends SubmissionRequest {
  persona: SplitPersona
  runAsAutoRespondingPersona?: boolean
  turnstileLifecycle?: TurnstileLifecycle
  /** Finds the prompt if it is already written and only needs another reply. */
  findWritten?: (text: string) => MessageNode | undefined
}

/** Shields the messages up to the given one, with a summary when it is asked for. Answers whether it worked. */
export type ApplyShield = (node: MessageNode, summarize: boolean) => Promise<boolean>

/** What a single persona says: its answer to a prompt, and its comment on a reply. */
export function usePersonaReplies(split: SplitSending, { findPersona, findCommentator }: Speakers, applyShield: ApplyShield) {
  const { chatSplitId, fail } = split
  const notifications = useNotificationLogger()
  const promptBeforePersona = usePromptBeforePersona(chatSplitId)

  async function shieldLeaf({ contextShieldInfo }: PersonaRow, position: 'before' | 'after'): Promise<void> {
    const leaf = split.leafNode
    if (contextShieldInfo?.position === position && leaf && !leaf.id.startsWith(ROOT_NODE_PREFIX))
      await applyShield(leaf, contextShieldInfo.summarize === true)
  }

  /** Examples that the user wants to see become messages of the conversation, once on each branch. */
  async function showFewShots(persona: PersonaRow, request: SendRequest): Promise<void> {
    const { id, extras } = persona
    if (extras?.showFewShotPromptsInConversation !== true)
      return
    const lineage = split.leafNode ? split.tree.collectLineageMessageNodesInTree(split.leafNode.id) : []
    if (lineage.some(({ extras }) => extras?.isFewShotPrompt && (extras.fewShotPersonaId ?? id) === id))
      return
    for (const { type, text } of examplesOf(persona)) {
      const role = type === ASSISTANT_ROLE ? ASSISTANT_ROLE : USER_ROLE
      // The prompt's files and tools belong to the prompt alone.
      await split.replies.addMessageWithoutStreaming({ ...request, prompt: text, extras: {} }, role, { isFewShotPrompt: true, fewShotPersonaId: id })
    }
  }

  /** Asks the model by a request that is made for the persona. Answers whether a whole reply came. */
  async function askAsPersona(
    { persona, runAsAutoRespondingPersona, turnstileLifecycle, findWritten, onPromptStored }: PersonaSendRequest,
    collected: SendRequest,
  ): Promise<boolean> {
    const parentMessageNode = findWritten?.(collected.prompt)
    if (!parentMessageNode) {
      // A prompt from the composer has been through this.
      if (turnstileLifecycle)
        await split.beforePrompt()
      await shieldLeaf(persona, 'before')
      await showFewShots(persona, collected)
    }
    const request = { ...collected, onPromptStored, onStreamingNodeCreated: turnstileLifecycle?.onStreamingNodeCreated }
    const ask = () => split.askModelOfSplit(request)
    const isSent = parentMessageNode
      ? (await split.replies.resendUserMessage({ ...request, parentMessageNode })).isOk
      : await (runAsAutoRespondingPersona ? ask() : withComment(ask))
    await nextTick()
    await shieldLeaf(persona, 'after')
    return isSent
  }

  async function sendAsPersona(request: PersonaSendRequest): Promise<boolean> {
    const { persona, prompt, extras = {}, modelInfo, runAsAutoRespondingPersona = false, turnstileLifecycle } = request
    const metadata = { personaName: persona.name, autoResponder: runAsAutoRespondingPersona }
    const isEmpty = !prompt.trim()
    const systemPrompt = persona.systemPrompt ?? { text: '' }
    if (isEmpty && !systemPrompt.text)
      return fail(new Error(t('persona.noPrompt', { name: persona.name })), metadata)

    const ownPrompt = promptBeforePersona.ownPromptFor(systemPrompt)
    const personaContext = personaContextOf(persona, {
      runAsAutoResponder: runAsAutoRespondingPersona,
      hideAndIsolateSystemPrompt: (isEmpty && persona.extras?.hideAndIsolateSystemPrompt === true) || undefined,
    })
    const collected = await split.collect(isEmpty ? systemPrompt.text : prompt, {
      ...await extrasOfPersona(persona, ownPrompt, extras),
      personaContext,
      contextMessageWindowCount: messageWindowOf(personaContext) ?? extras.contextMessageWindowCount,
    }, modelOfPersona(persona) ?? modelInfo)
    if (collected.isErr)
      return fail(collected.error, metadata)
    // A persona that answers a step of a turnstile, or comments on the plain model's reply, leaves the split's system prompt as it was.
    if (systemPrompt.text && !extras.crewContext && !turnstileLifecycle && !persona.isAutoResponder)
      promptBeforePersona.join(systemPrompt)
    return askAsPersona(request, collected.value)
  }

  /** Asks the model by `ask`, which answers whether a whole reply came. Then a persona may comment on it by itself. */
  async function withComment(ask: () => Promise<boolean>): Promise<boolean> {
    // A persona that comments on the reply does so at once, also when the user has opened another conversation by then.
    const release = await findCommentator() ? split.hold() : undefined
    try {
      const isAnswered = await ask()
      // Another one may have been chosen during the reply. While it is looked for, the split is free: the next prompt may come at once.
      const persona = isAnswered && !split.replies.wasStopped() ? await findCommentator() : undefined
      if (persona) {
        const comment = () => sendAsPersona({ persona, prompt: '', runAsAutoRespondingPersona: true })
        await (release ? comment() : split.whileFree(comment))
      }
      return isAnswered
    }
    finally {
      release?.()
    }
  }

  async function handleSendPersona({ prompt = '', extras }: Partial<SubmissionRequest> = {}): Promise<boolean> {
    const persona = await findPersona()
    if (!persona) {
      void notifications.exposeError({ message: t('persona.isGone'), metadata: { chatSplitId } })
      return false
    }
    void notifications.exposeInfo({ message: t('persona.asked', { name: persona.name }), metadata: { personaName: persona.name } })
    return await split.whileFree(async () => {
      const begun = await Result.from(split.beforePrompt)
      if (begun.isErr)
        return fail(begun.error)
      // Comments that nobody has asked for leave the conversation where it is.
      await restoreIfArchived(split.conversationId)
      return sendAsPersona({ persona, prompt, extras, runAsAutoRespondingPersona: persona.isAutoResponder })
    }) ?? false
  }

  return { sendAsPersona, withComment, handleSendPersona }
}

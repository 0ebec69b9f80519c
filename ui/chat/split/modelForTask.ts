import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { ModelSquadTask } from '#ui/models/squad/modelSquadStore.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import type { ChosenModel } from './findChosenModel.ts'
import { ASSISTANT_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logInfo } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { answerOf } from '#ui/core/room.ts'
import { useModelSquadStore } from '#ui/models/squad/modelSquadStore.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { activeDescendants } from '../tree/messageNode.ts'
import { useMessageTree } from '../tree/useMessageTree.ts'
import { isSameModel } from './callSettings.ts'
import { findChosenModel, firstChosen } from './findChosenModel.ts'
import { useLanguageModelInfoStore } from './languageModelInfoStore.ts'

const WARNING_LIFE_MS = 15_000

async function findAssigned(task: ModelSquadTask): Promise<ModelInfo | undefined> {
  const { assignment, hadInvalidAssignment } = await useModelSquadStore().findModelSquadAssignmentWithValidation(task)
  if (hadInvalidAssignment) {
    useAppToast().add({
      severity: 'warn',
      summary: t('warning'),
      detail: t('modelSquad.invalidAssignment', { task: t(`modelSquad.tasks.${task}`) }),
      life: WARNING_LIFE_MS,
    })
  }
  return assignment?.modelInfo
}

/** A reply that the user has added comes from no model. */
const isOfModel = ({ role, extras }: MessageNode) => role === ASSISTANT_ROLE && !extras?.sentAsAssistant

/** The model that has written a message, or answered it. */
function writerOf(message: MessageNode, splitId: string): ModelInfo | null | undefined {
  const reply = isOfModel(message) ? message : activeDescendants(message, useMessageTree(splitId).activeLineagePath.value).find(isOfModel)
  return reply?.modelInfo
}

/** The model that would answer the next prompt, and get all that was said with it. */
export async function nextToAnswer(splitId: string): Promise<ModelInfo | undefined> {
  const own = useLanguageModelInfoStore(splitId).languageModelInfo.modelInfo
  const crew = useActiveTextConversationSession().isCrewSession && await answerOf('activeCrew')?.(splitId)
  if (crew)
    return firstChosen(...crew.personas.map(({ persona }) => persona.partialModelInfo), own)
  const persona = await answerOf('activePersona')?.(splitId)
  return persona?.isAutoResponder ? firstChosen(own) : firstChosen(persona?.modelInfoOverride, persona?.partialModelInfo, own)
}

/** The model that has a message already. A summary takes the next prompt's settings with it: for others, a server of the user's own may load it anew. */
async function readerOf(message: MessageNode, splitId: string, task?: ModelSquadTask): Promise<ModelInfo | null | undefined> {
  const writer = writerOf(message, splitId)
  const next = task === 'contextShieldSummaryGeneration' ? await nextToAnswer(splitId) : undefined
  return next && isSameModel(writer, next) ? next : writer
}

const onlyDraws = ({ model: { metadata: { purpose } } }: ChosenModel) => purpose?.image && !purpose.text

/** The model for what the program asks by itself: the one assigned to the task, else the one that has the text already. */
export function modelForTask(splitId: string, task?: ModelSquadTask, message?: MessageNode): Promise<Result<ModelInfo>> {
  return Result.from(async () => {
    const assigned = task && await findAssigned(task)
    if (assigned) {
      logInfo('Using model %o for task %s', assigned.id, task)
      return assigned
    }
    const reader = message && await findChosenModel(await readerOf(message, splitId, task))
    const found = reader?.isOk && !onlyDraws(reader.value) ? reader.value : (await findChosenModel(await nextToAnswer(splitId))).unwrap()
    if (onlyDraws(found))
      throw new Error(t('message.noModelSelectedErrorMessage.detail'))
    return found.modelInfo
  })
}

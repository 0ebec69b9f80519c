import type { UserPersonaContext } from '#ui/chat/request/requestContext.ts'
import type { UserPersonaRow } from '#ui/data/schema/schema.ts'
import type { UserPersonaInfo } from '#ui/data/schema/selections.ts'
import { buildUserPersonaMemoryDetails, toUserPersonaContext } from '#ui/chat/send/personas/userPersonaMemory.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useGivenOptions } from '#ui/chat/split/givenOptions.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { takesOverFrom } from '#ui/chat/split/syncedNeighbours.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellError } from '#ui/core/notices/toast.ts'
import { useUserPersonasStore } from '../userPersonasStore.ts'

const toInfo = ({ id, name, avatarImageDataUrl, avatarIconName }: UserPersonaRow): UserPersonaInfo => ({ id, name, avatarImageDataUrl, avatarIconName })

/** Who the user is in a split, under today's name. */
export function findSplitUserPersona(splitId: string): UserPersonaInfo | undefined {
  const chosen = useSplitChoices(splitId).chosen.userPersonaInfo
  return chosen ? useUserPersonasStore().findLoaded(chosen.id) ?? chosen : undefined
}

export function chooseUserPersona(splitId: string, persona: UserPersonaRow | undefined): Promise<boolean> {
  for (const { id } of useActiveTextConversationSession().availableSplits) {
    if (id === splitId || takesOverFrom(id, splitId))
      delete useGivenOptions(id).userPersonaInfo
  }
  return useSplitChoices(splitId).choose('userPersonaInfo', persona ? toInfo(persona) : null)
}

/** Gives a split a user persona that nobody has chosen for it. */
async function give(splitId: string, userPersonaInfo: UserPersonaInfo | null): Promise<void> {
  useGivenOptions(splitId).userPersonaInfo = userPersonaInfo
  await useSplitChoices(splitId).load('userPersonaInfo', userPersonaInfo)
}

async function findDefault(): Promise<UserPersonaRow | undefined> {
  const store = useUserPersonasStore()
  return await store.load() && store.defaultUserPersonaId ? store.findLoaded(store.defaultUserPersonaId) : undefined
}

/** Answers whether there is a default user persona. */
export async function takeDefaultUserPersona(splitId: string): Promise<boolean> {
  const standard = await findDefault()
  if (standard)
    await give(splitId, toInfo(standard))
  return standard !== undefined
}

/** Makes a user persona the default one, or takes that back. A new conversation that is open follows, but for what was chosen by hand. */
export async function toggleDefaultUserPersona(id: string): Promise<void> {
  const store = useUserPersonasStore()
  if ((await store.setDefaultUserPersona(store.defaultUserPersonaId === id ? null : id)).isErr)
    return tellError(t('userPersonas.defaultError'))
  const { activeConversation, availableSplits } = useActiveTextConversationSession()
  if (!activeConversation.isTransient || activeConversation.isVapor)
    return
  const standard = await findDefault()
  const followers = availableSplits.filter(({ id }) => 'userPersonaInfo' in useGivenOptions(id) || !useSplitChoices(id).wasChosen('userPersonaInfo'))
  await Promise.all(followers.map(({ id }) => give(id, standard ? toInfo(standard) : null)))
}

/** A split that is added begins like its neighbours, also where nobody was chosen. */
function isNobodyChosen(splitId: string): boolean {
  const isNobody = ({ chosen, wasChosen }: ReturnType<typeof useSplitChoices>) => chosen.userPersonaInfo === null && wasChosen('userPersonaInfo')
  return useActiveTextConversationSession().availableSplits.some(({ id }) =>
    id !== splitId && !('userPersonaInfo' in useGivenOptions(id)) && isNobody(useSplitChoices(id)))
}

/** What a neighbour has by itself, a split that is added beside it has by itself, too. */
function isGivenBeside(splitId: string, { id: chosenId }: UserPersonaInfo): boolean {
  return useActiveTextConversationSession().availableSplits.some(({ id }) => id !== splitId && useGivenOptions(id).userPersonaInfo?.id === chosenId)
}

/** A new chat begins with the default user persona. A stored chat forgets a deleted one. */
export async function restoreUserPersona(splitId: string): Promise<void> {
  const store = useUserPersonasStore()
  const choices = useSplitChoices(splitId)
  const { isTransient } = useActiveTextConversationSession().activeConversation
  if (!(choices.chosen.userPersonaInfo || isTransient) || !await store.load())
    return
  const chosen = choices.chosen.userPersonaInfo
  if (isTransient && chosen && isGivenBeside(splitId, chosen))
    useGivenOptions(splitId).userPersonaInfo = chosen
  if (isTransient && !choices.wasChosen('userPersonaInfo')) {
    if (isNobodyChosen(splitId))
      return void await choices.load('userPersonaInfo', null)
    if (await takeDefaultUserPersona(splitId))
      return
  }
  if (chosen && !store.findLoaded(chosen.id))
    await choices.load('userPersonaInfo', null)
}

/** For a request. */
export async function findUserPersona(splitId: string): Promise<{ context: UserPersonaContext, detailsById: Record<string, string> } | undefined> {
  const id = useSplitChoices(splitId).chosen.userPersonaInfo?.id
  const persona = id ? await useUserPersonasStore().findUserPersonaById(id) : undefined
  if (!persona)
    return undefined
  const context = toUserPersonaContext(persona)
  const detailsById = buildUserPersonaMemoryDetails(persona)
  // Many local models refuse every request that names a tool.
  const retrievalToolName = Object.keys(detailsById).length > 0 ? context.retrievalToolName : undefined
  return { context: { ...context, retrievalToolName }, detailsById }
}

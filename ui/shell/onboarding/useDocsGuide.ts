/*
 * Sets up a persona that answers from the program's handbook. setUp first gets a handbook whose
 * index is ready, then installs the persona with that stack attached, and shows its progress
 * through state, percent and problem. Each step throws when it can't go on, and setUp alone turns
 * that into the error state.
 */
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { computed, ref } from 'vue'
import { starterStacks } from '#registries/knowledgeStacks.ts'
import { addressOf, hasAddress } from '#shared/addresses.ts'
import { logError, logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { importArchiveFrom } from '#ui/knowledge/archives/importStacks.ts'
import { getKnowledgeStackIndexState } from '#ui/knowledge/records/indexState.ts'
import { groupFailuresByReason } from '#ui/knowledge/records/processingErrors.ts'
import { knowledgeStackQueryDefaults } from '#ui/knowledge/retrieval/querySettings.ts'
import { makeStarterStack } from '#ui/knowledge/starters/makeStarterStack.ts'
import { useKnowledgeStackV2Store } from '#ui/knowledge/store/knowledgeStacksStore.ts'
import { useKnowledgeStackV2ProcessingStore } from '#ui/knowledge/store/processingStore.ts'
import { usePersonasStore } from '#ui/personas/library/personasStore.ts'
import { installMissingPersonas, personasRegistry } from '#ui/personas/library/readyMade.ts'

const GUIDE = 'Vorn Clippy'
const handbook = starterStacks[0]!

/** A persona that knows the program's handbook. */
export function useDocsGuide() {
  const stacks = useKnowledgeStackV2Store()
  const { runs } = useKnowledgeStackV2ProcessingStore()
  const state = ref<'importing' | 'creating-persona' | 'done' | 'error'>('importing')
  const problem = ref('')
  const stackId = ref('')
  const personaId = ref<string>()

  // The former name counts too, so a handbook added under it is found and not made a second time.
  const findHandbook = () => [...stacks.knowledgeStacksById.values()].find(({ title }) => [handbook.name, handbook.formerName].includes(title))

  /** A server may have a newer handbook, which is composed already. */
  async function fetchHandbook(): Promise<KnowledgeStackRow | undefined> {
    if (!hasAddress('assets'))
      return undefined
    const imported = await Result.from(() => importArchiveFrom(`${addressOf('assets')}/handbook.vornks`))
    if (imported.isErr)
      logWarn('Taking the handbook that ships with the program', imported.error)
    // Loaded after a failed import as well. If no handbook is found then, the caller makes one
    // from the starter.
    await stacks.load()
    return findHandbook()
  }

  async function readyHandbook(): Promise<KnowledgeStackRow> {
    await stacks.load()
    // Each source is tried only when the one before had none: the workspace, the server, then the
    // starter.
    const { id } = findHandbook() ?? await fetchHandbook() ?? (await makeStarterStack(handbook)).unwrap<KnowledgeStackRow>()
    // Set before the waiting begins, since percent looks up the run by this id.
    stackId.value = id
    // An earlier visit may have begun a run.
    await stacks.whenComposed(id)
    // Looked up again, because the wait may have changed the state of the index.
    const stack = stacks.knowledgeStacksById.get(id)
    if (stack && getKnowledgeStackIndexState(stack) === 'ready')
      return stack
    // Reached when the index is not ready after the wait, be it new or left unfinished by an
    // earlier run.
    const composed = (await stacks.composeKnowledgeStackV2ById(id)).unwrap<KnowledgeStackRow>()
    // A run also ends when nothing could be read, as without the model that makes the index.
    if (getKnowledgeStackIndexState(composed) !== 'ready')
      throw new Error(groupFailuresByReason(composed)[0]?.message)
    return composed
  }

  async function readyGuide(knowledgeStackIds: string[]): Promise<string> {
    const entry = (await personasRegistry.fetch()).find(({ name }) => name === GUIDE)
    if (!entry)
      throw new Error(`${GUIDE} persona registry entry is missing`)
    // The registry entry is kept except for its knowledge settings, which tie it to the given
    // stacks.
    await Result.orThrow(installMissingPersonas([{
      ...entry,
      partialKnowledgeStacksInfo: {
        knowledgeStackIds,
        querySettingsMode: 'custom',
        searchType: 'hybrid',
        numberOfChunks: knowledgeStackQueryDefaults.numberOfChunks.medium,
        fullContentContextLimit: knowledgeStackQueryDefaults.fullContentContextLimit.disabled,
        synthesizePrompt: false,
        enablePiiScrubbing: false,
        mode: 'push',
      },
    }]))
    // Found by name, as the installation is not asked for an id. The persona has to be in the
    // store by now.
    return usePersonasStore().personas.find(({ name }) => name === GUIDE)!.id
  }

  async function setUp(): Promise<void> {
    // Starts from the first state again, so setUp can be called anew after an error. What is
    // already there is then found and reused.
    state.value = 'importing'
    const done = await Result.from(async () => {
      const { id } = await readyHandbook()
      state.value = 'creating-persona'
      personaId.value = await readyGuide([id])
    })
    state.value = done.isOk ? 'done' : 'error'
    // Emptied on success, which also clears the message of an earlier attempt.
    problem.value = done.unwrap(() => '', ({ message }) => message)
    if (done.isErr)
      logError('The guide to the handbook was not set up', done.error)
  }

  // Progress is a fraction, so 0.426 shows as 43. Without a run for the stack it is 0, also once
  // the handbook was found ready.
  return { state, problem, personaId, percent: computed(() => Math.round((runs.get(stackId.value)?.progress ?? 0) * 100)), setUp }
}

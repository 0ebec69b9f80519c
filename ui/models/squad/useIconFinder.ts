/*
 * Asks a model to pick an icon id from a catalogue for a given name. A search builds a prompt from
 * the catalogue, streams the answer, and writes the outcome into keyed state that callers watch
 * instead of awaiting a return value. The abort controller lives at module level, so starting a
 * search from one caller cancels a search begun by another. The picker variant wraps the same
 * finder and looks up the assigned model itself.
 */
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { CatalogueIcon } from '#ui/kit/icons/iconCatalogue.ts'
import type { IconFinder } from '#ui/kit/icons/iconFinder.ts'
import { useKeyedState } from '#ui/core/keyedState.ts'
import { logError, logInfo, logWarn } from '#ui/core/log/log.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { ICON_CATALOGUE } from '#ui/kit/icons/iconCatalogue.ts'
import { useMessageStreaming } from '../call/useMessageStreaming.ts'
import { buildIconFinderPrompt } from '../prompts/promptBuilders.ts'
import { useModelSquadStore } from './modelSquadStore.ts'

interface IconSearch {
  /** The name to find an icon for. */
  userInput: string
  modelInfo: ModelInfo
  icons?: CatalogueIcon[]
}

const isKnownIcon = (name: string) => ICON_CATALOGUE.some(({ icon }) => icon === name)

/** The running search, which all callers share. */
let running: AbortController | undefined

/** Lets a model choose the icon that suits a name. */
export function useIconFinder() {
  const selectedIcon = useKeyedState<string | null>('icon-finder-selected', () => null)
  const isGenerating = useKeyedState('icon-finder-generating', () => false)
  const error = useKeyedState<string | Error | null>('icon-finder-error', () => null)

  /** Also stops the running search. */
  function reset(): void {
    running?.abort()
    running = undefined
    selectedIcon.value = null
    error.value = null
    isGenerating.value = false
  }

  function fail(reason: string | Error): void {
    error.value = reason
    isGenerating.value = false
  }

  async function findIcon({ userInput, modelInfo, icons = ICON_CATALOGUE }: IconSearch): Promise<void> {
    logInfo('Finding an icon for "%s" with %s', userInput, modelInfo.id)
    // This must come before the two lines below: it aborts the previous controller and sets the
    // generating flag to false, so running it later would cancel the new search.
    reset()
    isGenerating.value = true
    // The signal is kept in a local so that this call can still ask about its own search after a
    // newer one has replaced the shared controller.
    const { signal } = running = new AbortController()
    try {
      const content = await buildIconFinderPrompt(userInput, icons.map(({ icon, label }) => `${icon}|${label}`).join('\n'))
      await useMessageStreaming('icon-finder-temp').start([{ role: 'user', content }], {
        // A copy: the caller's model keeps thinking.
        modelInfo: { ...modelInfo, modelParams: { ...modelInfo.modelParams, think: false } },
        modelUsageSourceMetadata: { conversationId: 'icon-finder' },
        abortSignal: signal,
        onGenerate({ status, parts, error: failure }) {
          if (failure || status === 'error') {
            logError('Failed to find icon', failure)
            return fail(failure instanceof Error ? failure : 'Failed to find icon')
          }
          const text = getMessageContentText(parts).trim()
          // Models often wrap the id in prose. From "Try foo:bar or tabler:icons" the pattern
          // takes both candidates and the first one in the catalogue wins. Without a known id the
          // whole text becomes the answer, which the warning below then shows.
          const answer = text.match(/[\w-]+:[\w-]+/g)?.find(isKnownIcon) ?? text
          if (isKnownIcon(answer))
            selectedIcon.value = answer
          if (status !== 'finishedStreaming' && status !== 'finishedGenerating')
            return
          isGenerating.value = false
          if (!isKnownIcon(answer)) {
            logWarn('AI returned invalid icon code:', answer)
            error.value = 'Invalid icon returned'
          }
        },
      })
      // An aborted search leaves the flag alone, because by then it may belong to the search that
      // took over.
      if (!signal.aborted)
        isGenerating.value = false
    }
    catch (thrown) {
      fail(thrown instanceof Error ? thrown : new Error(String(thrown)))
    }
  }

  return { findIcon, selectedIcon, isGenerating, error, reset }
}

/** The icon picker's search by description, with the model that is assigned to it. */
export function iconFinderForPicker(): IconFinder {
  const finder = useIconFinder()
  const assignment = () => useModelSquadStore().findValidModelSquadAssignmentByTask('iconFinder')
  return {
    ...finder,
    isAvailable: async () => Boolean(await assignment()),
    // It stands after the spread so that it replaces the finder's own method. Without an assigned
    // model it returns quietly and leaves the state as it was.
    async findIcon(userInput) {
      const assigned = await assignment()
      if (assigned)
        await finder.findIcon({ userInput, modelInfo: assigned.modelInfo })
    },
  }
}
